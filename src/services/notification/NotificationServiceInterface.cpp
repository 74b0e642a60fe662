#include "NotificationServiceInterface.h"

#include "NotificationRecords.h"
#include "base/APILogger.h"
#include "base/RecordLog.h"

namespace Orvane::Notification {

NotificationService* NotificationService::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<NotificationServiceInterface>(phone,
                                                                           "NotificationService");
}

NotificationServiceInterface::NotificationServiceInterface(PhoneInterface* phone)
    : AsioModule(phone) {
    onNetworkChange([this] {
        for (const auto& [handle, channel] : mChannels) channel->onNetworkChange();
    });
}

NotificationServiceImpl* NotificationServiceInterface::find(ChannelHandle channel) {
    const auto entry = mChannels.find(channel);
    return entry == mChannels.end() ? nullptr : entry->second.get();
}

int NotificationServiceInterface::postTo(ChannelHandle channel,
                                         std::function<void(NotificationServiceImpl&)> work) {
    post([=, this, work = std::move(work)] {
        if (NotificationServiceImpl* const impl = find(channel)) work(*impl);
    });
    return 0;
}

ChannelHandle NotificationServiceInterface::createChannel() {
    static std::atomic<ChannelHandle> next{1};
    const ChannelHandle handle = next++;
    LOG_API_CALL("channel returned is %u", handle);
    post([=, this] {
        mChannels.emplace(handle, std::make_unique<NotificationServiceImpl>(*this, handle));
    });
    return handle;
}

int NotificationServiceInterface::configureChannelSettings(ChannelHandle channel,
                                                           const ChannelSettings& settings) {
    LOG_AT(Debug, LogSubsystem::PVX,
           "Orvane::Notification::NotificationServiceInterface::configureChannelSettings channel: "
               << channel << ", ChannelSettings: [" << InLines(settings) << "]");
    return postTo(channel, [=](NotificationServiceImpl& impl) { impl.configure(settings); });
}

int NotificationServiceInterface::connect(ChannelHandle channel) {
    LOG_API_CALL("channel: %u", channel);
    return postTo(channel, [](NotificationServiceImpl& impl) { impl.connect(); });
}

int NotificationServiceInterface::disconnect(ChannelHandle channel) {
    LOG_API_CALL("channel: %u", channel);
    return postTo(channel, [](NotificationServiceImpl& impl) { impl.disconnect(); });
}

int NotificationServiceInterface::destroy(ChannelHandle channel) {
    LOG_API_CALL("channel: %u", channel);
    return postTo(channel, [=, this](NotificationServiceImpl&) { mChannels.erase(channel); });
}

int NotificationServiceInterface::setHandler(ChannelHandle channel, NotificationHandler* handler) {
    if (handler) {
        return postTo(channel, [=](NotificationServiceImpl& impl) { impl.setHandler(handler); });
    }
    bool isKnown = false;
    replaceHandler<NotificationHandler>(nullptr, [&](NotificationHandler*) -> NotificationHandler* {
        NotificationServiceImpl* const impl = find(channel);
        isKnown = impl;
        return impl ? impl->takeHandler() : nullptr;
    });
    return isKnown ? 0 : kFailed;
}

}  // namespace Orvane::Notification
