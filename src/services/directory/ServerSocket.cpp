#include "ServerSocket.h"

#include <fcntl.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>

#include "DirectoryCall.h"
#include "LdapServer.h"
#include "base/ConnectRace.h"
#include "phone/AsioHolder.h"
#include "phone/HostNames.h"

namespace Orvane::OpenLdap {
namespace {

using boost::asio::ip::tcp;
using boost::system::error_code;

/// Behind a network that has changed, or a router that has forgotten the connection, nobody answers
/// and nobody closes it. Whoever searches notices it so soon that there is time to log in again.
void noticeDeadLines(int socket) {
    const struct {
        int level, name, value;
    } options[] = {
        {SOL_SOCKET, SO_KEEPALIVE, 1},
        {IPPROTO_TCP, TCP_KEEPIDLE, 30},
        {IPPROTO_TCP, TCP_KEEPINTVL, 4},
        {IPPROTO_TCP, TCP_USER_TIMEOUT, 4'000},
    };
    for (const auto& option : options) {
        ::setsockopt(socket, option.level, option.name, &option.value, sizeof option.value);
    }
}

/// One attempt to get through, to all addresses of the server side by side: one that is silent
/// holds up no other. It may outlive whoever waits for it.
class Attempt : public std::enable_shared_from_this<Attempt> {
public:
    explicit Attempt(boost::asio::io_context& context) : mContext(context), mRaceNews(context) {}

    void start(const LdapServer& server) {
        lookUpHostName(mContext, server.host, std::to_string(server.port),
                       [self = shared_from_this()](const error_code& error, const auto& addresses) {
                           if (error) {
                               self->finish(error);
                               return;
                           }
                           self->race(addresses);
                       });
    }

    /// Any thread.
    void cancel() {
        if (!finish(boost::asio::error::operation_aborted)) return;
        boost::asio::post(mRaceNews.get_executor(), [self = shared_from_this()] { self->end(); });
    }

    error_code wait() {
        std::unique_lock lock(mMutex);
        mChange.wait(lock, [this] { return mIsFinished; });
        return mError;
    }

    /// After a success alone.
    int release() {
        const int on = 1;
        ::setsockopt(mSocket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        noticeDeadLines(mSocket);
        ::fcntl(mSocket, F_SETFL, ::fcntl(mSocket, F_GETFL) & ~O_NONBLOCK);
        return mSocket;
    }

private:
    void race(const tcp::resolver::results_type& addresses) {
        if (isFinished()) return;
        // A descriptor of its own: each of the two closes one.
        error_code error;
        mRaceNews.assign(::fcntl(mRace.emplace().descriptor(), F_DUPFD_CLOEXEC, 0), error);
        if (error) {
            finish(error);
            return;
        }
        for (const auto& one : addresses) {
            mRace->add(resip::GenericIPAddress(*one.endpoint().data()));
        }
        awaitFirst();
    }
    void awaitFirst() {
        if (!mRace) return;
        mRace->process();
        if (const auto line = mRace->take()) {
            if (!finish({}, line->socket)) ::close(line->socket);
            end();
        } else if (mRace->isOver()) {
            finish({mRace->error(), boost::system::system_category()});
            end();
        } else {
            mRaceNews.async_wait(mRaceNews.wait_read,
                                 [self = shared_from_this()](const error_code& error) {
                                     if (!error) self->awaitFirst();
                                 });
        }
    }
    void end() {
        error_code ignored;
        mRaceNews.close(ignored);
        mRace.reset();
    }

    bool isFinished() {
        std::lock_guard lock(mMutex);
        return mIsFinished;
    }
    /// False when somebody was faster.
    bool finish(const error_code& error, int socket = -1) {
        std::lock_guard lock(mMutex);
        if (std::exchange(mIsFinished, true)) return false;
        mError = error;
        mSocket = socket;
        mChange.notify_one();
        return true;
    }

    // Of the asynchronous-I/O thread.
    boost::asio::io_context& mContext;
    std::optional<resip::ConnectRace> mRace;  ///< while it is on
    boost::asio::posix::stream_descriptor mRaceNews;

    std::mutex mMutex;
    std::condition_variable mChange;
    bool mIsFinished = false;
    error_code mError;
    int mSocket = -1;
};

}  // namespace

int connectTo(const LdapServer& server, AsioHolder& asio, DirectoryCall& call,
              std::string& problem) {
    const auto attempt = std::make_shared<Attempt>(asio.ioContext());
    attempt->start(server);
    call.setCancel([attempt] { attempt->cancel(); });
    const error_code error = attempt->wait();
    call.setCancel([] {});
    if (!error) return attempt->release();
    problem = error.message();
    return -1;
}

}  // namespace Orvane::OpenLdap
