#include <atomic>

#include "RemoteSyncRecords.h"

namespace Orvane::RemoteSync {
namespace {

using Item = RemoteSyncItem;
using Call = RemoteSyncCallHistory;

constexpr std::string_view kItemTypes[] = {"im", "chatinfo", "sms", "callhistory", "contact"};
constexpr std::string_view kSources[] = {"unknown", "original", "copy"};

template <std::size_t count>
std::string_view nameIn(const std::string_view (&names)[count], int value) {
    return value >= 0 && value < static_cast<int>(count) ? names[value] : "";
}
template <std::size_t count>
int valueIn(const std::string_view (&names)[count], std::string_view name) {
    const auto* const found = std::find(std::begin(names), std::end(names), name);
    return found == std::end(names) ? 0 : static_cast<int>(found - names);
}

void replaceBits(int mask, int bits, int& state) {
    state = (state & ~mask) | bits;
}

/// The bit of a feature; 0 for none and for several.
int bitOf(Call::CallFeatureUtilization feature) {
    switch (feature) {
        case Call::CallFeatureUtilization_None:
            break;
        case Call::CallFeatureUtilization_Video:
            return Call::ITEM_STATE_MASK_FEATURE_UTILIZATION_VIDEO;
        case Call::CallFeatureUtilization_LocalMixer:
            return Call::ITEM_STATE_MASK_FEATURE_UTILIZATION_LOCAL_MIXER;
        case Call::CallFeatureUtilization_AudioRecording:
            return Call::ITEM_STATE_MASK_FEATURE_UTILIZATION_AUDIO_RECORDING;
        case Call::CallFeatureUtilization_ScreenshareHost:
            return Call::ITEM_STATE_MASK_FEATURE_UTILIZATION_SCREENSHARE_HOST;
        case Call::CallFeatureUtilization_ScreenshareViewer:
            return Call::ITEM_STATE_MASK_FEATURE_UTILIZATION_SCREENSHARE_VIEWER;
    }
    return 0;
}

}  // namespace

RequestHandle nextRequestHandle() {
    static std::atomic<RequestHandle> next{0};
    return next++;
}

std::string_view nameOf(Item::ItemType type) {
    return nameIn(kItemTypes, type);
}
std::string_view nameOf(Item::Source source) {
    return nameIn(kSources, source);
}
Item::ItemType itemTypeOf(std::string_view name) {
    return static_cast<Item::ItemType>(valueIn(kItemTypes, name));
}
Item::Source sourceOf(std::string_view name) {
    return static_cast<Item::Source>(valueIn(kSources, name));
}

// ---- State

Item::DeliveryStatus Item::getStateDeliveryStatus(int state) {
    const int status = (state & ITEM_STATE_MASK_DELIVERY_STATUS) >> 1;
    return status <= DeliveryStatus_Read ? static_cast<DeliveryStatus>(status)
                                         : DeliveryStatus_Unknown;
}

void Item::setStateDeliveryBits(DeliveryStatus status, int& state) {
    if (status < DeliveryStatus_Error || status > DeliveryStatus_Read) return;
    replaceBits(ITEM_STATE_MASK_DELIVERY_STATUS, status << 1, state);
}

Call::CallHistoryType Call::getCallHistoryType(int state) {
    const int type = (state & ITEM_STATE_MASK_CALLHISTORY_TYPE) >> 5;
    return type <= CallHistoryType_ConferenceHosted ? static_cast<CallHistoryType>(type)
                                                    : CallHistoryType_Unknown;
}

void Call::setCallHistoryTypeBits(CallHistoryType type, int& state) {
    if (type < CallHistoryType_Dialed || type > CallHistoryType_ConferenceHosted) return;
    replaceBits(ITEM_STATE_MASK_CALLHISTORY_TYPE, type << 5, state);
    if (type >= CallHistoryType_Answered && type <= CallHistoryType_Blocked) {
        state |= Item::ITEM_STATE_MASK_INBOUND;
    }
}

bool Call::hasCallFeatureUtilization(CallFeatureUtilization feature, int state) {
    const int bit = bitOf(feature);
    return bit == 0 || (state & bit) != 0;
}

void Call::setCallFeatureUtilizationBits(CallFeatureUtilization feature, int& state) {
    state |= bitOf(feature);
}

// ---- Constructors

Call::RemoteSyncCallHistory(orv::string remoteName, orv::string associatedUri,
                            orv::string associatedNumber, int callDuration,
                            orv::string primaryDeviceHash, orv::string primaryDevicePlatform,
                            orv::string primaryDeviceName)
    : remoteName(std::move(remoteName)),
      associatedUri(std::move(associatedUri)),
      associatedNumber(std::move(associatedNumber)),
      callDuration(callDuration),
      primaryDeviceHash(std::move(primaryDeviceHash)),
      primaryDevicePlatform(std::move(primaryDevicePlatform)),
      primaryDeviceName(std::move(primaryDeviceName)) {}

RemoteSyncReaction::RemoteSyncReaction(std::int64_t createdTime, std::int64_t rev,
                                       orv::string address, std::int64_t serverID,
                                       orv::string value)
    : createdTime(createdTime),
      rev(rev),
      address(std::move(address)),
      serverID(serverID),
      value(std::move(value)) {}

Item::RemoteSyncItem(std::int64_t serverID, const orv::string& clientID, const orv::string& account,
                     Source source, ItemType itemType, const orv::string& from,
                     const orv::string& to, const orv::string& contentType,
                     const orv::string& content, const orv::string& threadID,
                     const orv::string& uid, const orv::string& originalID,
                     const orv::string& stableID, bool itemRead, bool itemDeleted, bool itemEdited,
                     bool itemUserDeleted, const orv::vector<RemoteSyncReaction>& reactions,
                     int state, std::int64_t createdTime, std::int64_t deliveredTime,
                     std::int64_t readTime)
    : serverID(serverID),
      clientID(clientID),
      account(account),
      source(source),
      itemType(itemType),
      itemRead(itemRead),
      itemDeleted(itemDeleted),
      itemEdited(itemEdited),
      itemUserDeleted(itemUserDeleted),
      originalID(originalID),
      stableID(stableID),
      state(state),
      createdTime(createdTime),
      deliveredTime(deliveredTime),
      readTime(readTime),
      from(from),
      to(to),
      threadID(threadID),
      contentType(contentType),
      content(content),
      uid(uid),
      reactions(reactions) {}

Item::RemoteSyncItem(std::int64_t serverID, const orv::string& clientID, const orv::string& account,
                     Source source, const orv::string& from, const orv::string& to,
                     const orv::string& contentType, const orv::string& content,
                     const orv::string& threadID, const orv::string& uid,
                     const orv::string& originalID, const orv::string& stableID, bool isOutbound,
                     bool itemRead, bool itemDeleted, bool itemEdited, bool itemUserDeleted,
                     const orv::vector<RemoteSyncReaction>& reactions, DeliveryStatus status,
                     std::int64_t createdTime, std::int64_t deliveredTime, std::int64_t readTime)
    : RemoteSyncItem(serverID, clientID, account, source, ItemType_Im, from, to, contentType,
                     content, threadID, uid, originalID, stableID, itemRead, itemDeleted,
                     itemEdited, itemUserDeleted, reactions,
                     isOutbound ? 0 : ITEM_STATE_MASK_INBOUND, createdTime, deliveredTime,
                     readTime) {
    setStateDeliveryBits(status, state);
}

Item::RemoteSyncItem(std::int64_t serverID, const orv::string& clientID, const orv::string& account,
                     Source source, const orv::string& from, const orv::string& to,
                     const orv::string& contentType, const orv::string& content,
                     const orv::string& threadID, const orv::string& uid,
                     const orv::string& originalID, const orv::string& stableID, bool isOutbound,
                     bool itemRead, bool itemDeleted, bool itemEdited, bool isDelivered,
                     bool itemUserDeleted, const orv::vector<RemoteSyncReaction>& reactions,
                     std::int64_t createdTime, std::int64_t deliveredTime, std::int64_t readTime)
    : RemoteSyncItem(serverID, clientID, account, source, from, to, contentType, content, threadID,
                     uid, originalID, stableID, isOutbound, itemRead, itemDeleted, itemEdited,
                     itemUserDeleted, reactions,
                     isDelivered ? DeliveryStatus_Delivered : DeliveryStatus_Unknown, createdTime,
                     deliveredTime, readTime) {}

Item::RemoteSyncItem(std::int64_t serverID, const orv::string& account, Source source,
                     ItemType itemType, const orv::string& from, const orv::string& to,
                     const orv::string& threadID, const orv::string& uid,
                     const orv::string& originalID, const orv::string& stableID, bool itemRead,
                     bool itemDeleted, bool itemEdited, bool itemUserDeleted,
                     const orv::vector<RemoteSyncReaction>& reactions, int state,
                     std::int64_t createdTime, orv::string remoteName, orv::string associatedUri,
                     orv::string associatedNumber, int callDuration, orv::string primaryDeviceHash,
                     orv::string primaryDevicePlatform, orv::string primaryDeviceName,
                     std::int64_t deliveredTime, std::int64_t readTime)
    : RemoteSyncItem(serverID, {}, account, source, itemType, from, to, {}, {}, threadID, uid,
                     originalID, stableID, itemRead, itemDeleted, itemEdited, itemUserDeleted,
                     reactions, state, createdTime, deliveredTime, readTime) {
    callHistory = {std::move(remoteName),        std::move(associatedUri),
                   std::move(associatedNumber),  callDuration,
                   std::move(primaryDeviceHash), std::move(primaryDevicePlatform),
                   std::move(primaryDeviceName)};
}

}  // namespace Orvane::RemoteSync

// ---- JSON

namespace Orvane::Json {
namespace {

using RemoteSync::RemoteSyncItem;

/// No number below 0 is sent: -1 says that there is none.
template <typename T>
bool isFilled(const T& value) {
    if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
        return value > 0;
    } else {
        return !value.empty();
    }
}

template <typename T>
void writeIfFilled(CommandWriter& writer, const char* name, const T& value, unsigned traits) {
    if (!(traits & kOptional) || isFilled(value)) WriteMember(writer, name, value);
}

}  // namespace

template <>
void Read(const rapidjson::Value& value, RemoteSyncItem& item) {
    forEachField(item, [&](const char* name, auto& field, unsigned) {
        using Field = std::remove_reference_t<decltype(field)>;
        if constexpr (std::is_same_v<Field, RemoteSync::RemoteSyncCallHistory>) {
            if (item.itemType == RemoteSyncItem::ItemType_CallHistory) Read(value, field);
        } else if constexpr (std::is_enum_v<Field>) {
            const rapidjson::Value* const member = findMember(value, name);
            if (!member || !member->IsString()) return;
            const std::string_view text(member->GetString(), member->GetStringLength());
            if constexpr (std::is_same_v<Field, RemoteSyncItem::ItemType>) {
                field = RemoteSync::itemTypeOf(text);
            } else {
                field = RemoteSync::sourceOf(text);
            }
        } else {
            ReadMember(value, name, field);
        }
    });
}

template <>
void Write(CommandWriter& writer, const RemoteSyncItem& item) {
    writer.StartObject();
    forEachField(item, [&](const char* name, const auto& field, unsigned traits) {
        using Field = std::remove_cvref_t<decltype(field)>;
        if constexpr (std::is_same_v<Field, RemoteSync::RemoteSyncCallHistory>) {
            if (item.itemType != RemoteSyncItem::ItemType_CallHistory) return;
            forEachField(field, [&](const char* itsName, const auto& itsField, unsigned itsTraits) {
                writeIfFilled(writer, itsName, itsField, itsTraits);
            });
        } else if constexpr (std::is_enum_v<Field>) {
            if (!(traits & kOptional) || field != static_cast<Field>(-1)) {
                WriteMember(writer, name, RemoteSync::nameOf(field));
            }
        } else {
            writeIfFilled(writer, name, field, traits);
        }
    });
    writer.EndObject();
}

}  // namespace Orvane::Json
