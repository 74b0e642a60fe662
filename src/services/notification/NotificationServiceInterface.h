#pragma once

#include <map>

#include "NotificationServiceImpl.h"
#include "phone/AsioModule.h"

namespace Orvane::Notification {

class NotificationServiceInterface final : public NotificationService, public AsioModule {
public:
    explicit NotificationServiceInterface(PhoneInterface* phone);

    // ---- For channels

    using AsioModule::fire;
    using AsioModule::ioContext;
    using AsioModule::phone;

    // ---- NotificationService

    ChannelHandle createChannel() override;
    int configureChannelSettings(ChannelHandle channel, const ChannelSettings& settings) override;
    int applySettings(ChannelHandle) override { return 0; }
    int connect(ChannelHandle channel) override;
    int disconnect(ChannelHandle channel) override;
    int destroy(ChannelHandle channel) override;
    int setHandler(ChannelHandle channel, NotificationHandler* handler) override;
    int process(int timeout) override { return AsioModule::process(timeout); }
    void postToProcessThread(void (*function)(void*), void* context) override {
        AsioModule::postToProcessThread(function, context);
    }

private:
    void endObjects() override { mChannels.clear(); }
    int postTo(ChannelHandle channel, std::function<void(NotificationServiceImpl&)> work);
    /// On the module's thread.
    NotificationServiceImpl* find(ChannelHandle channel);

    std::map<ChannelHandle, std::unique_ptr<NotificationServiceImpl>> mChannels;
};

}  // namespace Orvane::Notification
