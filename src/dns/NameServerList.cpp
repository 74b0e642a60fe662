/*
 * Leads each question through several servers until one settles it. ask tries the hosts file and
 * then the first server; process drives all servers, and collectResults hands what they report to
 * onReply, which either asks the next server or moves the question from mOpen to mResults. The
 * order of mServers is the order of asking, and it changes when a server stays silent. At least
 * one server is required, since ask uses the front without a check.
 */
#include "NameServerList.h"

#include "base/Log.h"

namespace resip {

NameServerList::NameServerList(const std::vector<GenericIPAddress>& servers,
                               const NameServer::SocketHook& onSocketCreated) {
    for (const auto& address : servers) {
        mServers.push_back(std::make_unique<NameServer>(address, onSocketCreated));
    }
}

bool NameServerList::ask(const DnsQuestion& question) {
    const auto [open, isNew] = mOpen.try_emplace(question);
    if (!isNew) return false;
    if (auto reply = mServers.front()->lookUpHostsFile(question); !reply.isEmpty()) {
        mOpen.erase(open);
        mResults.push_back({question, std::move(reply)});
        return true;
    }
    open->second.asked.push_back(mServers.front().get());
    mServers.front()->ask(question, mServers.size() == 1);
    collectResults();  // a name that cannot be is answered at once
    return true;
}

void NameServerList::process(const FdSet& fds) {
    for (const auto& server : mServers) server->process(fds);
    collectResults();
}

void NameServerList::collectResults() {
    const auto withResults = [this] {
        return std::ranges::find_if(mServers,
                                    [](const auto& server) { return server->hasResults(); });
    };
    // A result can lead to a question that fails at once, and to another order.
    for (auto at = withResults(); at != mServers.end(); at = withResults()) {
        // The reference survives a reordering, as the pointers move and not the servers.
        // takeResults empties the server's list first, so a question that goes back to the same
        // server can add to it during the loop.
        NameServer& server = **at;
        for (auto& result : server.takeResults()) onReply(server, result);
    }
}

void NameServerList::onReply(NameServer& server, NameServer::Result& result) {
    const auto entry = mOpen.find(result.question);
    if (entry == mOpen.end()) return;
    Open& open = entry->second;
    const DnsStatus status = result.reply.status;
    // Done before nextFor, which goes by the new order.
    if (status == kDnsNoResponse) moveToBack(server);
    if (status == kDnsServerFailed) open.wasAnswered = true;
    if (status == kDnsNoResponse || status == kDnsServerFailed) {
        if (NameServer* const next = nextFor(open)) {
            open.asked.push_back(next);
            // With three servers the third is asked with isLast set, as 3 >= 3, and so is a
            // repeated fourth try.
            next->ask(result.question, open.asked.size() >= mServers.size());
            return;
        }
        // If one server failed and the last one was silent, the question ends as kDnsServerFailed,
        // because somebody did answer.
        if (open.wasAnswered) result.reply.status = kDnsServerFailed;
    }
    mOpen.erase(entry);
    mResults.push_back(std::move(result));
}

NameServer* NameServerList::nextFor(const Open& open) const {
    for (const auto& server : mServers) {
        if (std::ranges::find(open.asked, server.get()) == open.asked.end()) return server.get();
    }
    // Two silent servers A and B: after both, asked has 2 entries and the order is A, B again, so
    // A gets another try. Then asked has 3 entries and the search for a server ends. A single
    // silent server is asked twice.
    const bool mayAskAgain = !open.wasAnswered && open.asked.size() == mServers.size();
    return mayAskAgain ? mServers.front().get() : nullptr;
}

void NameServerList::moveToBack(const NameServer& server) {
    if (mServers.back().get() == &server) return;
    const auto place = std::ranges::find(mServers, &server, &std::unique_ptr<NameServer>::get);
    // Shifts the others up and keeps their order: A, B, C becomes B, C, A. The server must be in
    // the list, or place + 1 would lie past the end.
    std::rotate(place, place + 1, mServers.end());
    mIsReordered = true;
    LOG_AT(Info, Subsystem::RESIP,
           "DnsStub::updateServerList() -- moving unresponsive nameservers to the back of our "
           "nameserver list for future use. New order: "
               << *this);
}

std::ostream& operator<<(std::ostream& out, const NameServerList& list) {
    const char* separator = "";
    for (const auto& address : list.addresses()) {
        out << separator << address;
        separator = ", ";
    }
    return out;
}

void NameServerList::buildFdSet(FdSet& fds) const {
    for (const auto& server : mServers) server->buildFdSet(fds);
}

std::uint32_t NameServerList::getTimeTillNextProcessMS() const {
    // Results that wait to be taken make the time 0.
    std::uint32_t wait = mResults.empty() ? 0xFFFFFFFF : 0;
    for (const auto& server : mServers) {
        wait = std::min(wait, server->getTimeTillNextProcessMS());
    }
    return wait;
}

std::vector<GenericIPAddress> NameServerList::addresses() const {
    std::vector<GenericIPAddress> addresses;
    for (const auto& server : mServers) addresses.push_back(server->address());
    return addresses;
}

}  // namespace resip
