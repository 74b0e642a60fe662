#pragma once

#include <deque>
#include <functional>
#include <set>
#include <utility>

namespace Orvane::XmppFileTransfer {

/// Lets two in at a time; the others wait in line.
class Turnstile {
public:
    using Id = unsigned int;

    /// `go` runs at once, or when somebody has left.
    void enter(Id id, std::function<void()> go) {
        mWaiting.emplace_back(id, std::move(go));
        letIn();
    }
    /// Also for one who still waits, or never came.
    void leave(Id id) {
        std::erase_if(mWaiting, [=](const auto& waiting) { return waiting.first == id; });
        if (mInside.erase(id) > 0) letIn();
    }

private:
    void letIn() {
        constexpr std::size_t kRoom = 2;
        while (!mWaiting.empty() && mInside.size() < kRoom) {
            const auto [id, go] = std::move(mWaiting.front());
            mWaiting.pop_front();
            mInside.insert(id);
            go();
        }
    }

    std::set<Id> mInside;
    std::deque<std::pair<Id, std::function<void()>>> mWaiting;
};

}  // namespace Orvane::XmppFileTransfer
