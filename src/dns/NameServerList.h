#pragma once

#include <deque>
#include <map>
#include <memory>

#include "NameServer.h"

namespace resip {

/// The DNS servers of one resolver. A question goes to one after the other until one knows the
/// answer, and once more to the first when all were silent. Silent servers go to the back.
class NameServerList {
public:
    /// Throws a BaseException when the resolver library fails. `onSocketCreated` outlives this.
    NameServerList(const std::vector<GenericIPAddress>& servers,
                   const NameServer::SocketHook& onSocketCreated);

    /// A question that is open is not asked twice: false.
    bool ask(const DnsQuestion& question);
    std::vector<NameServer::Result> takeResults() { return std::exchange(mResults, {}); }

    void buildFdSet(FdSet& fds) const;
    void process(const FdSet& fds);
    std::uint32_t getTimeTillNextProcessMS() const;

    std::vector<GenericIPAddress> addresses() const;
    /// Whether a silent server has lost its place.
    bool isReordered() const noexcept { return mIsReordered; }

private:
    struct Open {
        std::vector<const NameServer*> asked;
        bool wasAnswered = false;  ///< by a server that could not help
    };

    void collectResults();
    void onReply(NameServer& server, NameServer::Result& result);
    /// Whom to ask next; null when nobody is left.
    NameServer* nextFor(const Open& open) const;
    void moveToBack(const NameServer& server);

    std::deque<std::unique_ptr<NameServer>> mServers;
    bool mIsReordered = false;
    std::map<DnsQuestion, Open> mOpen;
    std::vector<NameServer::Result> mResults;
};

std::ostream& operator<<(std::ostream& out, const NameServerList& list);

}  // namespace resip
