/*
 * Carries out the requests of one client in blocking steps and reports states, people and errors
 * through the module. A search first passes mayBegin, which may log in again; then fetch asks page
 * by page, or fetchAll in one piece, and finish adds what other servers have before it hands over
 * the last page. The DirectoryCall brackets the logins and the search, so that another thread can
 * end a wait. A connection found dead after a search is dropped once the results have been
 * reported.
 */
#include "LdapClientImpl.h"

#include "DirectoryCall.h"
#include "LdapManagerInterface.h"
#include "base/Clock.h"
#include "phone/PhoneInterface.h"

namespace Orvane::OpenLdap {
namespace {

constexpr int kDefaultTimeout = 30;
/// Who types a name searches at each letter, and must not wait for a dead server each time.
constexpr std::uint64_t kPauseMs = 5000;
constexpr int kDefaultPageSize = 500;
constexpr std::size_t kMostReferrals = 20;
constexpr int kMostEmptyPages = 100;  // in a row
// These two bound what search collects and what finish adds from other servers. Pages that
// searchPaged hands on are not counted.
constexpr std::size_t kMostPeople = 1'000'000;
constexpr std::size_t kLongestText = 100'000'000;  // about all of them
constexpr const char* kEndless = "The server names people without end";

/// Leaves no more than the application wants; 0: all. Whether it has that many: then it does not
/// matter what else there would have been.
bool keep(LdapAnswer& answer, int most) {
    // A negative number means no limit, like 0: fetch lets its remainder run below zero when there
    // is none.
    const auto limit = static_cast<std::size_t>(std::max(most, 0));
    // With a limit of 10, 9 entries are too few and 10 are enough.
    if (limit == 0 || answer.entries.size() < limit) return false;
    answer.entries.erase(answer.entries.begin() + limit, answer.entries.end());
    // Replaces Broken too, for instance when one of several servers failed but the others had
    // enough people.
    answer.result = LdapAnswer::Result::Complete;
    return true;
}

}  // namespace

LdapClientImpl::LdapClientImpl(LdapClientHandle handle, LdapManagerInterface& module,
                               DirectoryCall& call)
    : mHandle(handle), mModule(module), mCall(call) {}

LdapClientImpl::~LdapClientImpl() = default;

// Sends nothing: server, encryption, name and password are read at the next login. The password is
// not among the values logged.
void LdapClientImpl::applySettings(const LdapClientSettings& settings) {
    const auto log = [](const char* name, const auto& value) {
        LOG_AT(Debug, LogSubsystem::LDAP, "LdapApplySettings: " << name << " = " << value);
    };
    log("mUserName", settings.userName);
    log("mServerUrl", settings.serverUrl);
    log("encryption", settings.encryption);
    log("cert_strategy", settings.certStrategy);
    log("connection_timeout", settings.connectionTimeout);
    mSettings = settings;
}

void LdapClientImpl::setDataMap(const LdapDataMap& attributes) {
    LOG_AT(Info, LogSubsystem::LDAP, "setDataMap ");
    mDataMap = attributes;
}

void LdapClientImpl::connect() {
    disconnect();
    // Has to follow disconnect, which empties it. 0 lies in the past, so that a connection lost
    // later lets the next search log in at once.
    mNextLoginMs = 0;
    logIn();
}

bool LdapClientImpl::logIn() {
    mConnection.reset();
    LOG_AT(Info, LogSubsystem::LDAP, "Connect ");
    LOG_AT(Debug, LogSubsystem::LDAP, "LdapConnect: mServerUrl = " << mSettings.serverUrl);
    LOG_AT(Debug, LogSubsystem::LDAP, "LdapConnect: mUserName = " << mSettings.userName);
    std::string problem = "Failed to initialize LDAP connection";
    if (const auto server = LdapServer::parse(mSettings.serverUrl.view(), mSettings.encryption)) {
        mConnection = std::make_unique<LdapConnection>(*mModule.phone()->asioHolder(), mCall);
        // Called by reach after the connection and its TLS stand, so a server that cannot be
        // reached never brings the state to connecting.
        problem = reach(*mConnection, *server, connectionTimeout(), [this] {
            enter(LdapState_Connecting);
            std::string failure = mConnection->logIn(mSettings.userName, mSettings.password);
            // Has to come before the pause is set below, which leaves an empty value empty. From
            // then on only connect can log in.
            if (mConnection->isRefused()) mNextLoginMs.reset();
            return failure;
        });
    }
    if (!problem.empty()) {
        mConnection.reset();
        if (mNextLoginMs) mNextLoginMs = resip::Clock::monoMs() + kPauseMs;
        fail(LdapError_Connection, problem);
        enter(LdapState_Disconnected);
        return false;
    }
    enter(LdapState_Connected);
    // This is a search of its own and may find the connection dead. That is why leaveIfClosed
    // follows and the pointer is tested once more at the end.
    mHasPaging = mConnection->offersPages(connectionTimeout());
    // Copied here, so a changed setting counts from the next login on.
    mChasesReferrals = mSettings.chaseReferrals;
    leaveIfClosed();
    return mConnection != nullptr;
}

/// Gives back what the problem is, or "".
std::string LdapClientImpl::reach(LdapConnection& connection, const LdapServer& server, int seconds,
                                  const std::function<std::string()>& logIn) {
    // One limit covers connecting, TLS and login together, not each of them.
    mCall.begin(seconds);
    std::string problem = connection.open(server);
    if (problem.empty()) problem = logIn();
    // The timer has shut the socket down by then, so even a login that has just succeeded is of no
    // use.
    if (mCall.end() != DirectoryCall::End::TooLate) return problem;
    return "The server did not answer within " + std::to_string(seconds) + " seconds";
}

int LdapClientImpl::connectionTimeout() const {
    return mSettings.connectionTimeout > 0 ? mSettings.connectionTimeout : kDefaultTimeout;
}

void LdapClientImpl::disconnect() {
    LOG_AT(Info, LogSubsystem::LDAP, "Disconnect ");
    // Takes from later searches the right to log in by themselves, until connect gives it back.
    mNextLoginMs.reset();
    mConnection.reset();
    enter(LdapState_Disconnected);
}

void LdapClientImpl::search(const LdapSearch& wish) {
    LOG_AT(Info, LogSubsystem::LDAP, "Search: <" << wish.filter << ">");
    LOG_AT(Info, LogSubsystem::LDAP,
           "Search: timeout = " << wish.timeout << " max entry = " << wish.maxEntries);
    if (!mayBegin()) return;
    LdapDataEvent found;
    std::size_t length = 0;
    // Page size 0 lets fetch use its default; the application sees one result, whatever the number
    // of pages.
    const LdapAnswer answer = fetch(wish, 0, [&](LdapDataPageEvent&& page) {
        length += lengthOf(page.entries);
        // The first page is taken over whole; the people of later ones are moved in behind it.
        if (found.entries.empty()) {
            found.entries.swap(page.entries);
        } else {
            for (LdapDataMap& person : page.entries) found.entries.push_back(std::move(person));
        }
        // False makes fetch stop with an error, but what has been collected so far is still handed
        // over below.
        return found.entries.size() < kMostPeople && length < kLongestText;
    });
    LOG_AT(Info, LogSubsystem::LDAP, "accumulated result: " << found.entries.size());
    // The problem goes out before the people. A search that breaks off midway gives its error,
    // then those found, then LdapError_None as the closing word.
    report(answer);
    if (!found.entries.empty()) {
        mModule.report(mHandle, &LdapHandler::onSearchCompleted, std::move(found));
        fail(LdapError_None, "Success");
    } else if (mHasPaging || answer.isUseful()) {
        fail(LdapError_NoResults, "No Results");
    }
    leaveIfClosed();
}

void LdapClientImpl::searchPaged(const LdapSearch& wish, int pageSize) {
    LOG_AT(Info, LogSubsystem::LDAP, "SearchPaged: <" << wish.filter << ">");
    LOG_AT(Info, LogSubsystem::LDAP,
           "SearchPaged: timeout = " << wish.timeout << " page size = " << pageSize
                                     << " max entry = " << wish.maxEntries);
    if (!mayBegin()) return;
    // Pages go out as they come, so the application may have some already when a later one fails
    // and the error is reported.
    report(fetch(wish, pageSize, [this](LdapDataPageEvent&& page) {
        mModule.report(mHandle, &LdapHandler::onSearchPageReceived, std::move(page));
        return true;
    }));
    leaveIfClosed();
}

bool LdapClientImpl::mayBegin() {
    if (mConnection) return true;
    // After a failure at 20,000 ms a search at 22,000 is turned away without a word to the server;
    // one at 25,000 tries again. If that login fails, its own error goes out before "Not
    // Connected".
    if (mNextLoginMs && resip::Clock::monoMs() >= *mNextLoginMs && logIn()) return true;
    LOG_AT(Info, LogSubsystem::LDAP, "Error: Not Connected");
    fail(LdapError_Search, "Not Connected");
    return false;
}

/// Servers end connections on which nobody has asked for a while, Active Directory after 15
/// minutes.
LdapAnswer LdapClientImpl::begin(const std::function<LdapAnswer()>& ask) {
    LdapAnswer answer = ask();
    // Only a lost connection is worth a second attempt, and there is just one. The function passed
    // in looks at mConnection when it is called, and so uses the new connection.
    if (answer.result == LdapAnswer::Result::Lost && logIn()) answer = ask();
    return answer;
}

LdapAnswer LdapClientImpl::fetch(const LdapSearch& wish, int pageSize, const Page& take) {
    // Lives through all pages and all other servers, so the limit that a waiter sets off holds for
    // the search as a whole and not for one request.
    const DirectoryCall::Search search(mCall, wish.timeout);
    if (!mHasPaging) return fetchAll(wish, take);
    int size = pageSize > 0 ? pageSize : kDefaultPageSize;
    // No page is larger than the whole wish: for 50 people the size is 50, not 500.
    if (wish.maxEntries > 0) size = std::min(size, wish.maxEntries);
    // What may still come. With 50 wanted and pages of 20 it goes 50, 30, 10, and keep cuts the
    // third page to 10. It cannot reach 0, which would mean no limit, because keep ends the loop
    // first.
    int left = wish.maxEntries;
    int emptyPages = 0;
    std::string cookie;
    std::vector<LdapReferral> others;
    for (int index = 0;; ++index) {
        const auto askForPage = [&] {
            return mConnection->searchPage(wish, mDataMap, size, cookie);
        };
        // Only the first page may follow a new login; later ones go on from the cookie of the
        // answer before.
        LdapAnswer answer = index == 0 ? begin(askForPage) : askForPage();
        // The server offered paging and refuses it nevertheless. Nothing has been handed over yet,
        // so the search can start afresh without pages.
        if (answer.result == LdapAnswer::Result::NoPaging && index == 0) {
            LOG_AT(Warning, LogSubsystem::LDAP, "Server does not support paging!");
            return fetchAll(wish, take);
        }
        if (!answer.isUseful()) return answer;
        cookie = answer.cookie;
        // Other servers are asked only after the last page of this one, so their names are
        // gathered until then.
        std::move(answer.referrals.begin(), answer.referrals.end(), std::back_inserter(others));
        // An empty cookie is the server's sign that this was the last page.
        if (keep(answer, left) || cookie.empty()) {
            return finish(std::move(answer), std::move(others), index, left, take);
        }
        // This and the next two steps need the entries, which are moved away when the page is
        // handed over.
        left -= static_cast<int>(answer.entries.size());
        emptyPages = answer.entries.empty() ? emptyPages + 1 : 0;
        // An empty page is passed over without a report, except the first. The index still counts
        // it, so page numbers may have gaps.
        const bool isEmpty = answer.entries.empty() && index > 0;
        const bool goesOn =
            isEmpty || take({std::move(answer.entries), index, false, answer.totalCount});
        if (!goesOn) return {LdapAnswer::Result::Failed, kEndless};
        if (emptyPages == kMostEmptyPages) {
            return {LdapAnswer::Result::Failed, "The server names empty pages without end"};
        }
    }
}

LdapAnswer LdapClientImpl::fetchAll(const LdapSearch& wish, const Page& take) {
    LdapAnswer answer = begin([&] { return mConnection->search(wish, mDataMap); });
    if (!answer.isUseful()) return answer;
    // Taken out beforehand: the order in which arguments are evaluated is not fixed, and the
    // answer itself is moved in the same call.
    auto others = std::move(answer.referrals);
    return finish(std::move(answer), std::move(others), 0, wish.maxEntries,
                  [&](LdapDataPageEvent&& page) {
                      // An answer without pages carries no total, so it is counted here, after
                      // finish has added the people of other servers.
                      page.totalCount = static_cast<int>(page.entries.size());
                      return take(std::move(page));
                  });
}

/// The last page, with what the servers have that this one has named.
LdapAnswer LdapClientImpl::finish(LdapAnswer answer, std::vector<LdapReferral> others, int index,
                                  int most, const Page& take) {
    if (!mChasesReferrals) others.clear();
    // The server only pointed elsewhere, and these places are asked now. Without a usable referral
    // the result stays Elsewhere and is reported as an error.
    if (!others.empty() && answer.result == LdapAnswer::Result::Elsewhere) {
        answer.result = LdapAnswer::Result::Complete;
    }
    std::size_t length = lengthOf(answer.entries);
    // keep stands first so that it also trims after the last server: with 10 wanted, 8 here and 5
    // there make 13, and the next test cuts them to 10. The list may grow inside the loop, hence
    // its size is read each time.
    for (std::size_t i = 0; !keep(answer, most) && i < std::min(others.size(), kMostReferrals);
         ++i) {
        LdapAnswer more = ask(others[i]);
        // One failing server does not spoil the search: the people found so far stay, and the
        // error names the server.
        if (more.result == LdapAnswer::Result::Failed || more.result == LdapAnswer::Result::Lost ||
            more.result == LdapAnswer::Result::Broken) {
            answer.result = LdapAnswer::Result::Broken;
            answer.text = others[i].url + ": " + more.text;
        }
        length += lengthOf(more.entries);
        for (LdapDataMap& person : more.entries) answer.entries.push_back(std::move(person));
        if (answer.entries.size() >= kMostPeople || length >= kLongestText) {
            answer.result = LdapAnswer::Result::Broken;
            answer.text = kEndless;
            break;
        }
        for (LdapReferral& next : more.referrals) {
            // Two servers that name each other would otherwise use up all the attempts.
            const bool isKnown = std::any_of(others.begin(), others.end(), [&](const auto& known) {
                return known.url == next.url;
            });
            if (!isKnown) others.push_back(std::move(next));
        }
    }
    // What take returns does not matter any more, as no page follows. The answer goes back without
    // its entries, for its result and text.
    take({std::move(answer.entries), index, true, answer.totalCount});
    return answer;
}

/// Asks another server, which gets no password.
LdapAnswer LdapClientImpl::ask(const LdapReferral& other) {
    const int limit = other.wish.timeout;
    LdapConnection connection(*mModule.phone()->asioHolder(), mCall);
    // Connecting may take no longer than the request itself: with 10 seconds for the search and 30
    // for connections, 10 count. The empty name and password make the login anonymous.
    std::string problem =
        reach(connection, other.server,
              limit > 0 ? std::min(limit, connectionTimeout()) : connectionTimeout(),
              [&] { return connection.logIn({}, {}); });
    if (!problem.empty()) return {LdapAnswer::Result::Failed, std::move(problem)};
    return connection.search(other.wish, mDataMap);
}

void LdapClientImpl::report(const LdapAnswer& answer) {
    if (answer.result == LdapAnswer::Result::Complete) return;
    if (answer.result == LdapAnswer::Result::NoSuchObject) {
        return fail(LdapError_NoResults, "No such objects");
    }
    LOG_AT(Info, LogSubsystem::LDAP,
           "Warning: Error in " << (mHasPaging ? "paged " : "")
                                << "ldap_search_ext_s:" << answer.text);
    fail(LdapError_Search, answer.text);
}

void LdapClientImpl::leaveIfClosed() {
    // mNextLoginMs stays as it is, so the next search may log in again by itself.
    if (!mConnection || mConnection->isAlive()) return;
    mConnection.reset();
    enter(LdapState_Disconnected);
}

void LdapClientImpl::enter(LdapState state) {
    LOG_AT(Debug, LogSubsystem::LDAP, "SetLdapState: old = " << mState << " new =" << state);
    // Tells the application of changes only: a connect while disconnected does not report that
    // state again.
    if (std::exchange(mState, state) == state) return;
    mModule.report(mHandle, &LdapHandler::onStateChanged, OnStateChangedEvent{state});
}

void LdapClientImpl::fail(LdapError type, const std::string& text) {
    mModule.report(mHandle, &LdapHandler::onError, ErrorEvent{type, text});
}

}  // namespace Orvane::OpenLdap
