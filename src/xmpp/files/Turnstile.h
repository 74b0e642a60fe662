#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <string>
#include <utility>

namespace Orvane::XmppFileTransfer {

/// Lets two of each group in at a time; the others wait in line.
class Turnstile {
public:
    using Id = unsigned int;

    /// `go` runs at once, or when somebody of the group has left.
    void enter(Id id, std::string group, std::function<void()> go) {
        mWaiting.push_back({id, std::move(group), std::move(go)});
        letIn();
    }
    /// Also for one who still waits, or never came.
    void leave(Id id) {
        std::erase_if(mWaiting, [=](const Waiting& waiting) { return waiting.id == id; });
        if (mInside.erase(id) > 0) letIn();
    }

private:
    struct Waiting {
        Id id;
        std::string group;
        std::function<void()> go;
    };

    using Line = std::deque<Waiting>;

    /// The first whose group has room.
    Line::iterator next() {
        constexpr std::ptrdiff_t kRoom = 2;
        return std::find_if(mWaiting.begin(), mWaiting.end(), [this](const Waiting& waiting) {
            const auto isOfGroup = [&](const auto& one) { return one.second == waiting.group; };
            return std::count_if(mInside.begin(), mInside.end(), isOfGroup) < kRoom;
        });
    }
    void letIn() {
        for (auto first = next(); first != mWaiting.end(); first = next()) {
            const Waiting entering = std::move(*first);
            mWaiting.erase(first);
            mInside[entering.id] = entering.group;
            entering.go();
        }
    }

    std::map<Id, std::string> mInside;  ///< and their groups
    Line mWaiting;
};

}  // namespace Orvane::XmppFileTransfer
