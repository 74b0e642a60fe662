#include "ServerSocket.h"

#include <fcntl.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <boost/asio/connect.hpp>
#include <boost/asio/ip/tcp.hpp>

#include "DirectoryCall.h"
#include "LdapServer.h"
#include "phone/AsioHolder.h"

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

/// One attempt to get through. It may outlive whoever waits for it.
class Attempt : public std::enable_shared_from_this<Attempt> {
public:
    explicit Attempt(boost::asio::io_context& context) : mResolver(context), mSocket(context) {}

    void start(const LdapServer& server) {
        mResolver.async_resolve(
            server.host, std::to_string(server.port), tcp::resolver::numeric_service,
            [self = shared_from_this()](const error_code& error, const auto& addresses) {
                if (error) {
                    self->finish(error);
                    return;
                }
                boost::asio::async_connect(
                    self->mSocket, addresses,
                    [self](const error_code& failure, const auto&) { self->finish(failure); });
            });
    }

    /// Any thread.
    void cancel() {
        if (!finish(boost::asio::error::operation_aborted)) return;
        boost::asio::post(mSocket.get_executor(), [self = shared_from_this()] {
            error_code ignored;
            self->mSocket.close(ignored);
        });
    }

    error_code wait() {
        std::unique_lock lock(mMutex);
        mChange.wait(lock, [this] { return mIsFinished; });
        return mError;
    }

    /// After a success alone: nobody else uses the socket then.
    int release() {
        error_code ignored;
        mSocket.set_option(tcp::no_delay(true), ignored);
        const int socket = mSocket.release(ignored);
        noticeDeadLines(socket);
        ::fcntl(socket, F_SETFD, FD_CLOEXEC);
        ::fcntl(socket, F_SETFL, ::fcntl(socket, F_GETFL) & ~O_NONBLOCK);
        return socket;
    }

private:
    /// False when somebody was faster.
    bool finish(const error_code& error) {
        std::lock_guard lock(mMutex);
        if (std::exchange(mIsFinished, true)) return false;
        mError = error;
        mChange.notify_one();
        return true;
    }

    tcp::resolver mResolver;
    tcp::socket mSocket;  ///< of the asynchronous-I/O thread until the attempt is finished

    std::mutex mMutex;
    std::condition_variable mChange;
    bool mIsFinished = false;
    error_code mError;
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
