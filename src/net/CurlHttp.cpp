/*
 * Runs HTTP requests over one libcurl handle that a session keeps for its whole life. The
 * constructor sets what the requests share: callbacks, login, cookies and TLS. request() clears
 * the state of the last request, chooses the URL, method, certificate checks and timeout, and
 * calls perform(), during which libcurl fills mResult and reads mUpload through Callbacks.
 * finish() then makes the outcome a Result. As this state and the handle are shared, a session can
 * run only one request at a time.
 */
#include "CurlHttp.h"

#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/sha.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <stdexcept>

#include "CurlOptions.h"
#include "CurlTrace.h"
#include "CurlURI.h"
#include "HttpDate.h"
#include "base/Data.h"
#include "base/LogSubsystem.h"
#include "security/ChainCheck.h"

using Orvane::LogSubsystem;
using resip::equalsNoCase;
using resip::ChainCheck::AnyFailure;

namespace qesh {
namespace {

using Result = CurlHttp::Result;

// Reduces libcurl's many codes to the few classes that callers tell apart. Two codes are also set
// by this file itself: CURLE_LOGIN_DENIED when a proxy answers 407, and CURLE_OPERATION_TIMEDOUT
// when the time was over before the request began.
Result::Class classOf(CURLcode code) {
    switch (code) {
        case CURLE_OK:
            return Result::Success;
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_COULDNT_RESOLVE_HOST:
            return Result::NotResolved;
        case CURLE_SSL_CERTPROBLEM:
        case CURLE_SSL_CIPHER:
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_PINNEDPUBKEYNOTMATCH:
        case CURLE_LOGIN_DENIED:
        case CURLE_SSL_CACERT_BADFILE:
        case CURLE_SSL_CRL_BADFILE:
        case CURLE_SSL_ISSUER_ERROR:
            return Result::Refused;
        case CURLE_COULDNT_CONNECT:
        case CURLE_REMOTE_ACCESS_DENIED:
        case CURLE_SSL_CONNECT_ERROR:
            return Result::NotConnected;
        case CURLE_OPERATION_TIMEDOUT:
            return Result::TimedOut;
        case CURLE_FAILED_INIT:
            return Result::NotStarted;
        case CURLE_TOO_MANY_REDIRECTS:
            return Result::TooManyRedirects;
        case CURLE_FILESIZE_EXCEEDED:
            return Result::TooLarge;
        default:
            return Result::OtherFailure;
    }
}

void checkCurlVersion() {
    // A static local is initialised once even with several threads, so a mismatch is logged once
    // per process. It does not stop the session.
    [[maybe_unused]] static const bool once = [] {
        if (curl_version_info(CURLVERSION_NOW)->version_num != LIBCURL_VERSION_NUM) {
            LOG_AT(Err, LogSubsystem::PHONE,
                   "Curl version does not match headers from compilation");
        }
        return true;
    }();
}

/// The form in which libcurl pins keys: "sha256//" and a digest for each.
std::string pinsOf(const std::vector<std::string>& keys) {
    std::string pins;
    for (const std::string& key : keys) {
        // Each key is base64 of its DER form; the digest is taken of the decoded bytes and is
        // itself written as base64. Two keys give "sha256//A;sha256//B", and libcurl is content
        // when one of them matches.
        const resip::Data der = resip::Data(key).fromBase64();
        unsigned char digest[SHA256_DIGEST_LENGTH];
        SHA256(reinterpret_cast<const unsigned char*>(der.data()), der.size(), digest);
        if (!pins.empty()) pins += ';';
        pins +=
            "sha256//" +
            resip::Data(reinterpret_cast<const char*>(digest), sizeof digest).toBase64().toString();
    }
    return pins;
}

bool isOneLine(const std::string& text) {
    return text.find_first_of("\r\n") == text.npos;
}

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r\n";
    // For a text of blanks only, the search gives npos, so all of it is removed. The second search
    // then gives npos too, and npos + 1 wraps to 0, which leaves an empty view.
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

}  // namespace

std::string CurlHttp::expandCertificateFolder(std::string folder) {
    constexpr std::string_view kPlaceholder = "%program_folder%";
    // Lowers only the character from the folder, so the placeholder constant has to stay in small
    // letters.
    const auto isSame = [](char a, char b) {
        return std::tolower(static_cast<unsigned char>(a)) == b;
    };
    std::error_code error;
    // With an error code the call does not throw. If the link cannot be read, the program's folder
    // is empty and the placeholder simply disappears.
    const std::string program =
        std::filesystem::read_symlink("/proc/self/exe", error).parent_path().string();
    auto from = folder.begin();
    while ((from = std::search(from, folder.end(), kPlaceholder.begin(), kPlaceholder.end(),
                               isSame)) != folder.end()) {
        const auto at = from - folder.begin();
        folder.replace(at, kPlaceholder.size(), program);
        // replace() may move the string, so the iterator is made anew from the index. It goes on
        // behind the inserted text, so a program folder that itself contained the placeholder
        // would not be expanded without end. For a program in /opt/app, "%Program_Folder%\certs"
        // ends as "/opt/app/certs".
        from = folder.begin() + at + std::ssize(program);
    }
    std::replace(folder.begin(), folder.end(), '\\', '/');
    return folder;
}

/// What libcurl calls. Nothing may throw through it.
struct CurlHttp::Session::Callbacks {
    // Takes a piece of the body. Any result other than its length makes libcurl abort the
    // transfer.
    static std::size_t write(char* data, std::size_t size, std::size_t count, Session* self) {
        Result& result = self->mResult;
        const std::size_t length = size * count;
        // 0 means no limit. The subtraction below cannot wrap, because no piece is stored that
        // would take the body past the limit: with a limit of 100 and 90 bytes stored, 10 more
        // pass and 11 do not.
        const std::size_t limit = self->mServer.maxResponseSize;
        // CURLOPT_MAXFILESIZE looks only at the length that the server announces.
        if (limit != 0 && length > limit - result.body.size()) {
            // libcurl will only report a failed write. This mark is how finish() knows the real
            // reason.
            result.resultClass = Result::TooLarge;
            return 0;
        }
        try {
            result.body.append(data, length);
            return length;
        } catch (const std::exception&) {
            result.body = {};
            return 0;
        }
    }

    // libcurl calls this once for each header line, with its line end. Trimmed, the line that
    // closes the headers is empty, and takeHeader() relies on that.
    static std::size_t header(char* data, std::size_t size, std::size_t count, Session* self) {
        try {
            self->takeHeader(trimmed({data, size * count}));
            return size * count;
        } catch (const std::exception&) {
            return 0;
        }
    }

    static std::size_t read(char* data, std::size_t size, std::size_t count, Session* self) {
        // At the end of the upload copy() gives 0, which tells libcurl that there is no more. It
        // would throw for a position beyond the end, but seek() and this method keep mUploaded
        // within the size.
        const std::size_t length = self->mUpload.copy(data, size * count, self->mUploaded);
        self->mUploaded += length;
        return length;
    }

    /// libcurl only ever goes back to the beginning.
    static int seek(Session* self, curl_off_t offset, int origin) {
        if (origin != SEEK_SET || offset < 0 ||
            static_cast<std::size_t>(offset) > self->mUpload.size()) {
            return CURL_SEEKFUNC_FAIL;
        }
        self->mUploaded = static_cast<std::size_t>(offset);
        return CURL_SEEKFUNC_OK;
    }

    // Anything but 0 makes libcurl abort. A cancellation during a transfer therefore takes effect
    // at the next of these calls.
    static int progress(Session* self, curl_off_t, curl_off_t downloaded, curl_off_t,
                        curl_off_t uploaded) {
        return self->isCancelled() || self->isStalled(downloaded, uploaded);
    }

    static int trace(CURL*, curl_infotype type, char* data, std::size_t size, void*) {
        constexpr std::size_t kMost = 5000;
        constexpr const char* kPrefixes[] = {
            "=> CURL info: ", "<= Recv header: ", "=> Send header: "};
        // isForLog() may let through only the first three types of libcurl (information, received
        // and sent headers), since the table of prefixes ends there.
        if (CurlTrace::isForLog(type)) {
            LOG_AT(Stack, LogSubsystem::PHONE,
                   "CURL message: " << kPrefixes[type]
                                    << CurlTrace::withoutSecrets({data, std::min(size, kMost)})
                                    << (size > kMost ? "[Trimmed at 5000 characters]" : ""));
        }
        return 0;
    }

    // libcurl calls this for a new TLS connection before the handshake, and a code other than
    // CURLE_OK makes the connection fail.
    static CURLcode prepareTls(CURL*, SSL_CTX* context, Session* self) {
        const CurlHttp& server = self->mServer;
        // A mask from the caller takes the place of the default and is not added to it, so it has
        // to contain SSL_OP_NO_SSLv3 itself if that is wanted.
        SSL_CTX_set_options(context, server.sslOptionMask ? server.sslOptionMask : SSL_OP_NO_SSLv3);
        // There is no embedded certificate to use. The request fails with CURLE_FAILED_INIT, which
        // classOf() turns into NotStarted.
        if (server.useEmbeddedCert) {
            LOG_AT(Err, LogSubsystem::PHONE,
                   "Attempted to use an embedded certificate which does not exist");
            return CURLE_FAILED_INIT;
        }
        return server.tls.prepare(context);
    }
};

// ---- Set-up

CurlHttp::Session::Session(CurlHttp server)
    : mServer(std::move(server)), mHandle(curl_easy_init()) {
    checkCurlVersion();
    if (!mHandle) throw std::runtime_error("libcurl does not start");
    // Done once here, so that prepare() finds the expanded folder at each later connection.
    mServer.tls.certificateFolder = expandCertificateFolder(mServer.tls.certificateFolder);
    setUpHandle();
    setUpTls();
}

CurlHttp::Session::~Session() = default;

// The common options go first, so that those set after them prevail. libcurl keeps the address of
// this session for its callbacks and of mErrorText for its messages, so the session must stay
// where it is while the handle lives.
void CurlHttp::Session::setUpHandle() {
    setCommonOptions(mHandle.get(), mServer.baseUrl);
    set(CURLOPT_ERRORBUFFER, mErrorText);
    set(CURLOPT_DEBUGFUNCTION, &Callbacks::trace);
    set(CURLOPT_WRITEFUNCTION, &Callbacks::write);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_HEADERFUNCTION, &Callbacks::header);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_READFUNCTION, &Callbacks::read);
    set(CURLOPT_READDATA, this);
    set(CURLOPT_SEEKFUNCTION, &Callbacks::seek);
    set(CURLOPT_SEEKDATA, this);
    set(CURLOPT_XFERINFOFUNCTION, &Callbacks::progress);
    set(CURLOPT_XFERINFODATA, this);
    set(CURLOPT_URL, mServer.baseUrl.c_str());
    set(CURLOPT_POSTREDIR, CURL_REDIR_POST_ALL);
    setUpLogin();
    if (mServer.enableCookies) setUpCookies();
}

void CurlHttp::Session::setUpCookies() {
    // An empty name is of use too: it makes libcurl keep cookies in memory without reading a file.
    // With a name, libcurl writes the cookies back when the handle is cleaned up, at the end of
    // the session.
    const char* const file = mServer.cookieFile.c_str();
    set(CURLOPT_COOKIEFILE, file);
    if (mServer.cookieFile.empty()) return;
    set(CURLOPT_COOKIEJAR, file);
    // They may be as good as a password. libcurl would make a file that everybody can read.
    const int own = ::open(file, O_CREAT | O_RDONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    // The file was opened only so that it exists with rights for its owner alone. Without O_TRUNC,
    // the cookies of an earlier session stay in it. If it cannot be opened, the set-up goes on.
    if (own >= 0) ::close(own);
}

void CurlHttp::Session::setUpLogin() {
    // The name decides for both, so that a name and a password from different pairs never go
    // together. An overridePassword without an overrideUsername has no effect.
    const bool isOverridden = !mServer.overrideUsername.empty();
    const std::string& name = isOverridden ? mServer.overrideUsername : mServer.username;
    const std::string& password = isOverridden ? mServer.overridePassword : mServer.password;
    set(CURLOPT_HTTPAUTH, static_cast<long>(CURLAUTH_ANY));
    // An empty name stands for the user's Kerberos ticket, but would also hide that of the URL.
    if (name.empty() && !CurlURI(mServer.baseUrl).userInfo.empty()) return;
    set(CURLOPT_USERNAME, name.c_str());
    set(CURLOPT_PASSWORD, password.c_str());
}

void CurlHttp::Session::setUpTls() {
    set(CURLOPT_SSL_CTX_FUNCTION, &Callbacks::prepareTls);
    set(CURLOPT_SSL_CTX_DATA, this);
    if (!mServer.cipherList.empty()) {
        // A cipher list that libcurl does not take ends the constructor, so that no session runs
        // with other ciphers than those asked for. A refused TLS version, further down, only
        // brings a warning.
        const CURLcode code = set(CURLOPT_SSL_CIPHER_LIST, mServer.cipherList.c_str());
        if (code != CURLE_OK) {
            throw std::runtime_error(std::string("Unable to set curl cipher list: ") +
                                     curl_easy_strerror(code));
        }
    }
    // Without keys nothing is pinned. libcurl copies the text, so the temporary string may go at
    // once.
    if (!mServer.requiredCertPublicKeys.empty()) {
        set(CURLOPT_PINNEDPUBLICKEY, pinsOf(mServer.requiredCertPublicKeys).c_str());
    }
    // For libcurl this is the lowest version allowed, not the only one: TLS 1.0 or later.
    const CURLcode code = set(CURLOPT_SSLVERSION, CURL_SSLVERSION_TLSv1_0);
    if (code != CURLE_OK) {
        LOG_AT(Warning, LogSubsystem::PHONE,
               "Unable to set curl ssl version: " << curl_easy_strerror(code));
    }
}

void CurlHttp::Session::setHttpVersion(long version) {
    set(CURLOPT_HTTP_VERSION, version);
}

void CurlHttp::Session::setProxy(const std::string& proxy, const std::string& exceptions) {
    set(CURLOPT_PROXY, proxy.c_str());
    set(CURLOPT_NOPROXY, exceptions.c_str());  // "" keeps libcurl from the environment's
}

void CurlHttp::Session::setTrace(bool isOn) {
    mTraces = isOn;
    // Switching the trace off also silences the warnings about failed requests, and they stay
    // silent when it is switched on again.
    mIsQuiet = mIsQuiet || !isOn;
}

// ---- Requests

Result CurlHttp::Session::request(std::string_view method, const std::string& path,
                                  const Headers& headers, std::string_view body) {
    // The callbacks and finish() read all of these, so what the last request left must be gone
    // before libcurl runs.
    mResult = {};
    // Only a view: the caller's body has to stay valid until request() returns. It must be set
    // before chooseMethod(), which takes the size and the address from it.
    mUpload = body;
    mUploaded = 0;
    mRedirects = 0;
    mMovedForGood = false;
    mHasAllHeaders = false;
    mProgress = {};
    mLastProgress = std::chrono::steady_clock::now();
    // Time may have been spent since mBegin, before this call. If none is left, nothing is sent,
    // and the result is that of a timeout.
    if (isOverdue()) {
        finish(CURLE_OPERATION_TIMEDOUT);
    } else {
        chooseUrl(path);
        chooseMethod(method);
        chooseCertificateChecks();
        chooseTimeout();
        finish(perform(headers));
    }
    // The start time counts for one request only; the next one begins without it.
    mBegin.reset();
    // A cancellation outweighs any outcome: even an answer that has come in full is dropped.
    if (isCancelled()) {
        mResult = {};
        mResult.resultClass = Result::Cancelled;
    }
    mUpload = {};
    return std::move(mResult);
}

void CurlHttp::Session::chooseUrl(std::string path) {
    if (path.empty()) return;
    // The path is put behind the base URL without that URL's own path: "files\a" is sent as
    // "/files/a".
    std::replace(path.begin(), path.end(), '\\', '/');
    if (path[0] != '/') path.insert(0, 1, '/');
    set(CURLOPT_URL, (CurlURI::withoutPath(mServer.baseUrl) + path).c_str());
}

// The handle remembers the options of the last request, so the first calls undo them, and only
// then does the method set its own. A method without a branch below, GET among them, is sent as a
// GET.
void CurlHttp::Session::chooseMethod(std::string_view method) {
    const auto size = static_cast<curl_off_t>(mUpload.size());
    // libcurl does not copy this body; it reads mUpload during the transfer and needs the size, as
    // the view has no final zero. An empty body is passed as "", because with a null pointer
    // libcurl would ask the read callback for data.
    const auto post = [&] {
        set(CURLOPT_POST, 1);
        set(CURLOPT_POSTFIELDS, size ? mUpload.data() : "");
        set(CURLOPT_POSTFIELDSIZE_LARGE, size);
    };
    set(CURLOPT_CUSTOMREQUEST, nullptr);
    // While there are any, libcurl does not begin an upload anew after a redirect or a login.
    set(CURLOPT_POSTFIELDS, nullptr);
    set(CURLOPT_HTTPGET, 1);  // takes back the others
    // What a HEAD is told of the length does not come.
    const std::uint32_t most = method == "HEAD" ? 0 : mServer.maxResponseSize;
    set(CURLOPT_MAXFILESIZE, static_cast<long>(most));
    if (method == "POST") {
        // A POST gives libcurl the memory directly, while a PUT has it fetched piece by piece
        // through Callbacks::read.
        post();
    } else if (method == "PUT") {
        set(CURLOPT_UPLOAD, 1);
        set(CURLOPT_INFILESIZE_LARGE, size);
    } else if (method == "DELETE") {
        // With a body, a DELETE is a POST under another name; without one, only the name of the
        // GET is changed.
        if (size) post();
        set(CURLOPT_CUSTOMREQUEST, "DELETE");
    } else if (method == "HEAD") {
        set(CURLOPT_NOBODY, 1);
    } else if (method == "MKCOL") {
        set(CURLOPT_CUSTOMREQUEST, "MKCOL");
    }
}

/// A request must not go over a connection that was accepted under looser rules. libcurl keeps
/// apart those that checked the name of the host and those that did not; with any other set of
/// accepted failures, connections and TLS sessions are for one request.
void CurlHttp::Session::chooseCertificateChecks() {
    const unsigned accepted = mServer.tls.acceptedFailures;
    // True only for a partial set. If OtherHost alone is accepted, for instance, the host name
    // goes unchecked, and the connection is closed after this request.
    const bool isForOnce = accepted != 0 && accepted != AnyFailure;
    set(CURLOPT_SSL_VERIFYHOST, accepted & resip::ChainCheck::OtherHost ? 0 : 2);
    set(CURLOPT_FORBID_REUSE, isForOnce);
    set(CURLOPT_SSL_SESSIONID_CACHE, !isForOnce);
}

void CurlHttp::Session::chooseTimeout() {
    using std::chrono::milliseconds;
    // Without a start time nothing has been spent yet.
    const auto spent = mBegin ? Clock::now() - *mBegin : Clock::duration(0);
    // Of 30 seconds with 29.2 spent, 800 ms are left. The time is rounded up and is at least 1 ms,
    // because libcurl takes 0 for no limit at all, which is just what a timeout of 0 asks for.
    const auto left = std::chrono::ceil<milliseconds>(mTimeout - spent);
    set(CURLOPT_TIMEOUT_MS, mTimeout.count() ? std::max(left, milliseconds(1)).count() : 0);
}

bool CurlHttp::Session::isOverdue() const {
    // A limit of 0 is none, and without a start time no limit can have passed. The time before the
    // request counts against the stall limit too.
    const auto isPast = [&](std::chrono::seconds limit) {
        return mBegin && limit.count() && Clock::now() - *mBegin >= limit;
    };
    return isCancelled() || isPast(mTimeout) || isPast(mStallLimit);
}

CURLcode CurlHttp::Session::perform(const Headers& headers) {
    // libcurl sends them as they are: what somebody typed could bring headers of its own.
    const auto isHeader = [](const auto& header) {
        return isOneLine(header.first) && isOneLine(header.second);
    };
    // One bad header stops the whole request. This comes before the list is made, so there is
    // nothing to free.
    if (!std::ranges::all_of(headers, isHeader)) return CURLE_BAD_FUNCTION_ARGUMENT;

    curl_slist* lines = nullptr;
    for (const auto& [name, value] : headers) {
        // With ":" and no value, libcurl would send nothing.
        lines = curl_slist_append(lines, (name + (value.empty() ? ";" : ": " + value)).c_str());
    }
    // What libcurl adds unless it is told: a wait for "100 Continue", and the type of web forms.
    lines = curl_slist_append(lines, "Expect:");
    // A colon without a value only takes away libcurl's own header; a Content-Type among the
    // caller's headers is still sent.
    lines = curl_slist_append(lines, "Content-Type:");
    set(CURLOPT_HTTPHEADER, lines);
    set(CURLOPT_VERBOSE, mTraces && resip::Log::isOn(resip::Log::Stack, LogSubsystem::PHONE));

    // Blocks until the transfer is over; the callbacks run inside this call, on this thread.
    CURLcode code = curl_easy_perform(mHandle.get());
    long proxyStatus = 0;
    curl_easy_getinfo(mHandle.get(), CURLINFO_HTTP_CONNECTCODE, &proxyStatus);
    // A proxy wants a login; to libcurl that is an answer that did not come.
    if (code != CURLE_OK && proxyStatus == 407) code = CURLE_LOGIN_DENIED;
    set(CURLOPT_HTTPHEADER, nullptr);
    // libcurl uses the list without copying it. It can be freed only after the transfer, and once
    // the handle no longer points to it.
    curl_slist_free_all(lines);
    // OpenSSL keeps its errors per thread. Left there, they could be taken for failures of other
    // TLS code on this thread.
    ERR_clear_error();
    if (code != CURLE_OK && !mIsQuiet) {
        LOG_AT(Warning, LogSubsystem::PHONE,
               "CURL error: " << curl_easy_strerror(code) << ", error buffer: " << mErrorText);
    }
    return code;
}

// Takes one trimmed line at a time. A status line starts a new answer, other lines add to it, and
// an empty line closes it, so after several answers mResult holds the last one.
void CurlHttp::Session::takeHeader(std::string_view line) {
    if (line.empty()) {
        // After a 100 this stays false and the real answer is still awaited; after a 200 it
        // becomes true. finish() relies on it.
        mHasAllHeaders = mResult.statusCode / 100 != 1;  // an interim answer is none
        return;
    }
    if (equalsNoCase(line.substr(0, 5), "HTTP/")) {
        mHasAllHeaders = false;
        // A new answer: after a redirect, a login or an interim one. libcurl counts logins among
        // its redirects.
        if (mResult.statusCode / 100 == 3) ++mRedirects;
        // Drops the headers and the body of the answer before. The count of redirects has to come
        // first, as it needs the old status.
        mResult = {};
        // "HTTP/1.1 200 OK" becomes "200 OK", of which from_chars reads 200 and stops at the
        // blank. The shortened line is also what goes into headerLines.
        line = trimmed(line.substr(std::min(line.find(' '), line.size())));
        std::from_chars(line.data(), line.data() + line.size(), mResult.statusCode);
        if (mResult.statusCode == 301) mMovedForGood = true;
    } else {
        // Only the first colon divides, so a time such as 10:20:30 in the value stays whole.
        // Without a colon, the whole line is the name and the value is empty.
        const std::size_t colon = std::min(line.find(':'), line.size());
        const std::string_view name = line.substr(0, colon);
        const std::string value(trimmed(line.substr(std::min(colon + 1, line.size()))));
        if (equalsNoCase(name, "Content-Type")) mResult.contentType = value;
        if (equalsNoCase(name, "ETag")) mResult.etag = value;
        if (equalsNoCase(name, "Last-Modified")) mResult.lastModified = parseHttpDate(value);
    }
    mResult.headerLines.emplace_back(line);
}

void CurlHttp::Session::finish(CURLcode code) {
    // write() saw the limit passed while libcurl knows only of a failed write. This gives it the
    // same code as a length that was announced too large.
    if (mResult.resultClass == Result::TooLarge) code = CURLE_FILESIZE_EXCEEDED;
    // To libcurl a server that has died in the midst of its headers has answered.
    if (code == CURLE_OK && !mHasAllHeaders) code = CURLE_GOT_NOTHING;
    if (code != CURLE_OK) {
        // Nothing of a partial answer is handed out, neither its status nor its body.
        mResult = {};
        mResult.resultClass = classOf(code);
        mResult.curlCode = code;
        return;
    }
    // Success means that an answer has come, not that it is a good one: a 404 is a Success with
    // statusCode 404.
    mResult.resultClass = Result::Success;
    if (mRedirects == 0) return;
    const char* url = nullptr;
    curl_easy_getinfo(mHandle.get(), CURLINFO_EFFECTIVE_URL, &url);
    mResult.redirectCount = mRedirects;
    // One 301 on the way is enough: a 302 followed by a 301 gives a count of 2 and the code 301.
    // Without any 301 the code is 0.
    mResult.redirectCode = mMovedForGood ? 301 : 0;
    // The text belongs to the handle, so the result takes a copy.
    mResult.effectiveUrl = url ? url : "";
}

bool CurlHttp::Session::isStalled(curl_off_t downloaded, curl_off_t uploaded) {
    const auto now = std::chrono::steady_clock::now();
    const std::pair progress(downloaded, uploaded);
    // Progress in either direction starts the wait anew. With a limit of 20 seconds, a slow
    // transfer may last for minutes as long as some bytes move within each 20 seconds.
    if (progress != mProgress) {
        mProgress = progress;
        mLastProgress = now;
    }
    if (mStallLimit.count() == 0 || now - mLastProgress < mStallLimit) return false;
    LOG_AT(Warning, LogSubsystem::PHONE,
           "dynamic HTTP timeout (" << mStallLimit.count() << " sec) reached");
    return true;
}

// ---- Short forms

Result CurlHttp::Session::get(const std::string& path, const Headers& headers) {
    return request("GET", path, headers);
}

Result CurlHttp::Session::getIfModifiedSince(const std::string& path, std::int64_t time,
                                             Headers headers) {
    // The headers are the method's own copy, so the caller's list does not grow. If nothing has
    // changed, the server can answer 304, which arrives as a Success with that status and no body.
    headers.emplace_back("If-Modified-Since", formatHttpDate(time));
    return request("GET", path, headers);
}

Result CurlHttp::Session::getIfNoneMatch(const std::string& path, const std::string& etag,
                                         Headers headers) {
    // The tag goes out as it is given, quotation marks included; Result::etag from an earlier
    // answer has this form.
    headers.emplace_back("If-None-Match", etag);
    return request("GET", path, headers);
}

// The body stays empty, and chooseMethod() lifts the limit on the announced length, so even a
// large resource can be asked about.
Result CurlHttp::Session::head(const std::string& path, const Headers& headers) {
    return request("HEAD", path, headers);
}

Result CurlHttp::Session::put(const std::string& path, std::string_view body,
                              const Headers& headers) {
    return request("PUT", path, headers, body);
}

Result CurlHttp::Session::putIfModifiedSince(const std::string& path, std::string_view body,
                                             std::int64_t time, Headers headers) {
    headers.emplace_back("If-Modified-Since", formatHttpDate(time));
    return request("PUT", path, headers, body);
}

Result CurlHttp::Session::putIfMatch(const std::string& path, std::string_view body,
                                     const std::string& etag, Headers headers) {
    // The server takes the body only while its version still has this tag, so a change made by
    // somebody else in between is not overwritten. A refusal is a Success with status 412.
    headers.emplace_back("If-Match", etag);
    return request("PUT", path, headers, body);
}

// Sends no body; a DELETE with one has to go through request().
Result CurlHttp::Session::del(const std::string& path, const Headers& headers) {
    return request("DELETE", path, headers);
}

}  // namespace qesh
