#pragma once

#include <orvane/SipInstantMessageManager.h>

namespace Orvane {
namespace SipInstantMessage {

/// For those who number their messages themselves:
/// `dynamic_cast<SipInstantMessageManagerInternal*>(SipInstantMessageManager::getInterface(phone))`.
class ORVANE_API SipInstantMessageManagerInternal {
public:
    virtual void sendMessage(SipAccountHandle account, unsigned int message,
                             const orv::string& target, const char* content, unsigned int length,
                             const orv::string& mimeType, const orv::string& messageType) = 0;
    virtual void sendMessage(SipAccountHandle account, unsigned int message,
                             const orv::string& target, const char* content, unsigned int length,
                             SipInstantMessageManager::MimeType mimeType,
                             const orv::string& messageType) = 0;

protected:
    virtual ~SipInstantMessageManagerInternal() = default;
};

}  // namespace SipInstantMessage
}  // namespace Orvane
