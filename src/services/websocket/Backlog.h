#pragma once

#include <cstddef>
#include <list>
#include <memory>

namespace Orvane::WebSocket {

/// What waits on all lines that share this: messages to be sent, and parts of those whose end has
/// not come yet. Lives on their thread.
class Backlog : public std::enable_shared_from_this<Backlog> {
public:
    class Line {
    public:
        /// Nobody reads here, or goes on writing. Nothing of this line may wait any longer.
        virtual void giveUp() = 0;

    protected:
        ~Line() = default;
    };

    /// It counts for as long as the result lives.
    std::shared_ptr<void> add(Line& line, std::size_t size);
    bool isTooMuch() const;
    /// While too much waits, the line on which something has waited longest is given up.
    void relieve();

private:
    struct Entry {
        Line* line;
        std::size_t size;
    };
    std::list<Entry> mEntries;  ///< the oldest first
    std::size_t mSize = 0;
};

}  // namespace Orvane::WebSocket
