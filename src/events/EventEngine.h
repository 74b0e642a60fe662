#pragma once

#include <orvane/SipEventSubscriptionHandler.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "EventModule.h"
#include "feature/FeatureEngine.h"
#include "sip/message/GenericContents.h"

namespace Orvane {
namespace SipEvent {

/// Base of what the modules for events do for one account. It keeps a record for each subscription
/// or publication, under the number that the application knows. `Record` has a `handle` and a
/// `package`.
template <typename Module, typename Record>
class EventEngine : public FeatureEngine<Module> {
public:
    SipAccountHandle account() const { return this->mAccount.handle(); }

    void addEventType(const std::string& package) {
        if (mEventTypes.insert(package).second && this->mDum) serve(package);
    }
    /// Why nothing can begin now; null when it can.
    const char* whyNotReady() const {
        if (!this->mAccount.isEnabled()) return "before account enabled: ";
        return this->mDum ? nullptr : "but DUM is not available: ";
    }

    /// The one under this number, or null.
    Record* find(unsigned int handle) {
        const auto record = mRecords.find(handle);
        return record == mRecords.end() ? nullptr : &record->second;
    }
    std::vector<unsigned int> handles() const {
        std::vector<unsigned int> handles;
        for (const auto& [handle, record] : mRecords) handles.push_back(handle);
        return handles;
    }

    /// Does what the state of a record or the text of a header may forbid, and reports that.
    template <typename Work>
    void attempt(unsigned int handle, Work work) {
        try {
            work();
        } catch (const resip::BaseException& error) {
            if (const Record* const record = find(handle)) {
                fireError(*record, error.message().toString());
            }
        }
    }
    virtual void fireError(const Record& record, const std::string& text) = 0;

protected:
    using FeatureEngine<Module>::FeatureEngine;

    /// Registers with the dialog layer for a package.
    virtual void serve(const std::string& package) = 0;

    void addHandlers(const std::shared_ptr<resip::DialogUsageManager>& dum,
                     const std::string& overrideSourceIp) override {
        FeatureEngine<Module>::addHandlers(dum, overrideSourceIp);
        for (const std::string& package : mEventTypes) serve(package);
    }

    /// Calls `member` of the handlers of a package.
    template <typename Member, typename Event>
    void tell(const std::string& package, const char* name, Member member, unsigned int handle,
              const Event& event) {
        if (!this->mModule) return;
        this->mModule->fireEvent({}, name, member, EventKey{account(), package}, handle, event);
    }

    /// The first `contentLength` bytes of a text, as far as there are so many.
    static resip::GenericContents bodyOf(const SipEventState& state, std::string_view content) {
        const auto length = static_cast<std::size_t>(std::max(state.contentLength, 0));
        const resip::Data bytes(content.substr(0, length));
        if (state.mimeType.empty()) return resip::GenericContents(bytes);
        return resip::GenericContents(bytes, resip::Mime(resip::Data(state.mimeType.view()),
                                                         resip::Data(state.mimeSubType.view())));
    }
    static void addParameters(resip::TokenValue& event, const orv::vector<SipParameterType>& all) {
        for (const auto& [name, value] : all) event.setParam(name.view(), value.view());
    }

    std::set<std::string> mEventTypes;
    std::map<unsigned int, Record> mRecords;
};

}  // namespace SipEvent
}  // namespace Orvane
