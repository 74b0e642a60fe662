#pragma once

#include <cstddef>
#include <list>
#include <memory>

namespace Orvane::WebSocket {

/// The messages that wait to be sent, on all lines that share this. Lives on their thread.
class SendBacklog : public std::enable_shared_from_this<SendBacklog> {
public:
    class Line {
    public:
        /// Nobody reads here. None of its messages may wait any longer.
        virtual void giveUp() = 0;

    protected:
        ~Line() = default;
    };

    /// The message counts for as long as the result lives.
    std::shared_ptr<void> add(Line& line, std::size_t size);
    bool isTooMuch() const;
    /// While too much waits, the line whose message has waited longest is given up.
    void relieve();

private:
    struct Message {
        Line* line;
        std::size_t size;
    };
    std::list<Message> mMessages;  ///< the oldest first
    std::size_t mSize = 0;
};

}  // namespace Orvane::WebSocket
