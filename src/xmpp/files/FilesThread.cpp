/*
 * Keeps a port open while somebody holds the result of listen, and matches peers who connect with
 * whoever expects their destination. The server hands each socket to receive, which keeps the
 * stream among the guests until it names a destination; admit then offers it to the one who waits
 * for that. Server, guests and expectations belong to the reactor's thread and have no lock; the
 * port number is atomic, for readers elsewhere.
 */
#include "FilesThread.h"

#include <algorithm>
#include <system_error>

#include "base/LogSubsystem.h"

namespace Orvane::XmppFileTransfer {
namespace {

constexpr int kFirstPort = 6666;
constexpr int kPorts = 10;
constexpr std::size_t kMostGuests = 50;

}  // namespace

FilesThread::FilesThread() : mReactor(new resip::Reactor("Orvane_XmppFiles")) {
    mReactor->addRef();
    try {
        mReactor->start();
    } catch (const std::system_error&) {
        // The destructor does not run after a constructor that throws, so the reference is given
        // back here.
        mReactor->release();
        throw;
    }
}

FilesThread::~FilesThread() {
    mReactor->execute(resip::makeStaticReadCallback([this] { close(); }));
    mReactor->release();
}

std::shared_ptr<void> FilesThread::listen() {
    if (const auto listening = mListening.lock()) return listening;
    post([this] { open(); });
    // Owns nothing: its deleter closes the port when the last holder lets go. The deleter uses
    // this object, which must therefore outlive the result.
    const std::shared_ptr<void> listening(this, [](void* self) {
        auto* const thread = static_cast<FilesThread*>(self);
        thread->post([thread] { thread->close(); });
    });
    mListening = listening;
    return listening;
}

void FilesThread::open() {
    LOG_AT(Debug, LogSubsystem::XMPP_FILETRANSFER,
           "listening port: " << kFirstPort << " range: " << kPorts);
    mServer = std::make_unique<Xmpp::XmppConnectionTcpServer>(
        mReactor, [this](int socket) { receive(socket); });
    // Tries 6666 to 6675 and keeps the first that can be had; if there is none, mPort stays 0.
    for (int port = kFirstPort; port < kFirstPort + kPorts; ++port) {
        if (!mServer->listen(port)) continue;
        mPort = port;
        LOG_AT(Debug, LogSubsystem::XMPP_FILETRANSFER,
               "successfully established connection on listening port: " << port);
        return;
    }
    mServer.reset();
}

void FilesThread::close() {
    mPort = 0;
    mServer.reset();
    mGuests.clear();
}

// ---- Who connects

void FilesThread::expect(const std::string& destination, Guest guest) {
    mExpected[destination] = std::move(guest);
}

void FilesThread::receive(int socket) {
    std::erase_if(mGuests, [](const auto& guest) { return guest->isClosed(); });
    // Who has said nothing for the longest time has the least to say.
    if (mGuests.size() >= kMostGuests) mGuests.pop_front();
    auto& guest = *mGuests.emplace_back(std::make_unique<SOCKS5Bytestream>(mReactor));
    guest.accept(socket, [this, &guest](const std::string& destination) {
        return admit(guest, destination);
    });
}

bool FilesThread::admit(const SOCKS5Bytestream& guest, const std::string& destination) {
    const auto expected = mExpected.find(destination);
    const auto place = std::find_if(mGuests.begin(), mGuests.end(),
                                    [&](const auto& one) { return one.get() == &guest; });
    if (expected == mExpected.end() || place == mGuests.end()) return false;
    // Whoever takes the stream moves it out and leaves a null pointer, whose entry is then erased.
    // A refused stream stays in the list until receive sweeps it out.
    expected->second(*place);
    if (*place) return false;  // and still here, since this is one of its own calls
    mGuests.erase(place);
    return true;
}

}  // namespace Orvane::XmppFileTransfer
