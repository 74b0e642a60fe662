#pragma once

#include <memory>

#include "CallMediaSettings.h"

namespace resip {
class SdpContents;
}

namespace recon {

class ConversationProfile;
class RtpStream;
struct StreamPlan;

/// Ports, streams and addresses that all places of a call share. It is all that a call sees of the
/// network and the voice engine. Lives on the worker; its end gives everything back.
class CallMedia {
public:
    /// Called from posted commands alone, never from inside a call to CallMedia.
    class Listener {
    public:
        /// Every open medium knows its addresses.
        virtual void onReady() = 0;
        virtual void onFailed(unsigned code) = 0;
        /// A server has forgotten the way by which media go; `renew` finds another.
        virtual void onRelayLost() = 0;
        /// ICE has come to an end, for one medium when the peer controls it, else for all: the next
        /// description shall name the path that was found, if it was `controlling` that found it.
        virtual void onPath(bool controlling) = 0;

    protected:
        ~Listener() = default;
    };

    virtual ~CallMedia() = default;

    /// Takes ports and makes the stream, when the medium is not open. False when there is none to
    /// be had. `onReady` follows.
    virtual bool open(MediaType type, const CallMediaSettings& settings,
                      const ConversationProfile& profile) = 0;
    virtual void close(MediaType type) = 0;
    /// New ports and streams for all that are open, after the network has changed.
    virtual void renew(const CallMediaSettings& settings, const ConversationProfile& profile) = 0;
    /// Back to the ports from before `renew`, where the peer still sends. False when they would not
    /// lead to us any more.
    virtual bool goBack(const CallMediaSettings& settings, const ConversationProfile& profile) = 0;

    virtual bool isOpen(MediaType type) const = 0;
    /// No open medium waits for its addresses.
    virtual bool isReady() const = 0;
    /// This medium does not wait for the result of ICE.
    virtual bool isPathKnown(MediaType type) const = 0;
    enum class Silence {  // the worst last
        None,             ///< or ICE is still looking for a way
        Agreed,           ///< ICE has found none, and the peer sends nothing now
        Unwanted,         ///< the same, and nothing comes though he sends
    };
    virtual Silence silence(MediaType type) const = 0;

    /// Ports, connection, rtcp, ICE: on every line that is not refused.
    virtual void writeAddresses(resip::SdpContents& description,
                                const ConversationProfile& profile) const = 0;
    /// Starts, pauses, stops and protects the stream. `controlling`: our role in ICE.
    virtual void follow(const StreamPlan& plan, bool controlling) = 0;

    /// Null when the medium is not open.
    virtual std::shared_ptr<RtpStream> stream(MediaType type) const = 0;
};

}  // namespace recon
