/*
 * Fills a registry with the value names of enumerations and the field descriptions of records.
 * addCatalogue hands the types in a fixed order to one Describer, which notes the full name of
 * each enumeration and makes a default record of each other type to read its fields. General rules
 * derive declared type, schema type and default text from a field's C++ type and value; the tables
 * at the top then overrule them. An enumeration has to be added before a record that uses it, or
 * the field is described as "integer" instead of "string".
 */
#include "Catalogue.h"

#include <orvane/PhoneLogger.h>

#include "PublicRecords.h"
#include "Registry.h"
#include "account/AccountRecords.h"
#include "base/EnumNames.h"
#include "base/TypeName.h"
#include "call/CallDetailRecords.h"
#include "media/devices/AudioRecords.h"
#include "media/devices/RecordingManagerInterface.h"

namespace Orvane::Schema {
namespace {

// ---- What the rules below cannot know, since C++ forgets it.

/// Types by their other names. "" stands for any record.
constexpr struct {
    // Compared without namespace, so a row holds for records of that simple name in any namespace.
    const char* record;
    const char* field;
    // Replaces the answer of declaredTypeOf only; schema type and default text stay as derived.
    const char* declaredType;
} kAliases[]{
    {"", "account", "Orvane::SipAccount::SipAccountHandle"},
    {"", "subscriptionHandle", "Orvane::SipEvent::SipEventSubscriptionHandle"},
    {"AccountSnapshot", "handle", "Orvane::SipAccount::SipAccountHandle"},
    {"AudioSnapshot", "triggerEvent", "Orvane::Media::EventType"},
    {"ConversationSnapshot", "handle", "Orvane::SipConversation::SipConversationHandle"},
    {"ConversationSnapshot", "relatedConversation",
     "Orvane::SipConversation::SipConversationHandle"},
    {"ConversationSnapshot", "replacedConversation",
     "Orvane::SipConversation::SipConversationHandle"},
    {"ConversationSnapshot", "joinedConversation",
     "Orvane::SipConversation::SipConversationHandle"},
    {"ConversationSnapshot", "transferTargetConversation",
     "Orvane::SipConversation::SipConversationHandle"},
    {"EventQueueRegistration", "queueId", "EventQueueId"},
    {"EventQueueRegistration", "lastEventId", "EventId"},
    {"PeerConnectionMediaInfo", "mediaStream", "Orvane::PeerConnection::MediaStreamHandle"},
    {"PeerConnectionSnapshot", "handle", "Orvane::PeerConnection::PeerConnectionHandle"},
    {"PeerConnectionSnapshot", "playSoundHandle", "Orvane::PeerConnection::PlaySoundHandle"},
    {"RecorderSnapshot", "handle", "RecorderHandle"},
    {"RecordingStoppedEvent", "recorder", "RecorderHandle"},
    {"SipAccountSettings", "cipherSuite", "CipherSuite"},
    {"SipMWISubscriptionSettings", "expiresSeconds", "uint32_t"},
};

/// Defaults as the catalogue words them. "" stands for each text of the record.
constexpr struct {
    // When several rows fit a field, the last one wins, so a row for a single field has to follow
    // the "" row of its record.
    const char* record;
    const char* field;
    // Source text, quotes and braces included: the raw string for DialogId yields the four
    // characters {""}.
    const char* text;
} kDefaults[]{
    {"AccountSnapshot", "transportType", "SipAccountTransport_Unknown"},
    {"AudioCodec", "", R"({""})"},
    {"DialogId", "", R"({""})"},
    {"EventQueueRegistration", "queueId", R"(orv::string("0"))"},
    {"MediaInfo", "videoCaptureDeviceId", "static_cast<unsigned int>(-1)"},
    {"RecorderFilenameInfo", "filename", "orv::string()"},
    {"SipAccountSettings", "sipTransportType",
     "(unsigned int)Orvane::SipAccount::SipAccountTransport_Auto"},
    {"SipAccountSettings", "userAgent", R"(orv::string("Orvane-based UA"))"},
    {"SipAccountSettings", "userCertificatePEM", R"({"none"})"},
    {"SipConversationSettings", "", R"("")"},
    {"SipHeader", "", R"({""})"},
    {"SipPresenceSnapshot", "cannedStatus", "Orvane::SipPresence::CannedStatus_Other"},
    {"StatusUpdateParameters", "", R"("")"},
    {"VideoCodec", "", R"({""})"},
};

/// Enumerations that travel as numbers.
constexpr std::pair<std::string_view, std::string_view> kNumbers[]{
    {"SipTLSConnectionInfo", "sslVersion"},
    {"MediaEncryptionOptions", "mediaCryptoSuite"},
};

// ---- Names

std::string scopeOf(const std::string& name) {
    // "Orvane::Media::EventType" gives "Orvane::Media::". Without a colon, rfind returns npos, the
    // sum wraps to 0 and the scope is empty.
    return name.substr(0, name.rfind(':') + 1);
}
std::string simpleName(const std::string& name) {
    // The counterpart of scopeOf: the two parts joined give the name again, and a name without a
    // colon comes back whole.
    return name.substr(name.rfind(':') + 1);
}

/// The name of a type, as its users write it.
template <typename T>
std::string nameOf() {
    // addOne and schemaTypeOf both take names from here, so a name adjusted here still matches its
    // entry in mEnums.
    if constexpr (std::is_same_v<T, IpVersion>) return "Orvane::SipAccount::IpVersion";
    std::string name = resip::readableTypeName(typeid(T));
    if (std::is_same_v<T, SipMessageWaitingIndication::MessageWaitingItem>) name += "Snapshot";
    return name;
}

// Lets the rules below pick the list branch at compile time; value_type is named only there.
template <typename T>
constexpr bool isList = false;
template <typename T>
constexpr bool isList<orv::vector<T>> = true;

/// Those of media and recordings stand inside their own namespace.
template <typename T>
std::string declaredTypeOf() {
    // typeid would give the built-in type behind the alias, whose spelling differs between
    // platforms.
    if constexpr (std::is_same_v<T, std::uint64_t>) {
        return "uint64_t";
    } else if constexpr (std::is_array_v<T>) {
        return "char[" + std::to_string(std::extent_v<T>) + "]";
    } else if constexpr (isList<T>) {
        // Goes down through nested lists, and the element follows the same rules: a list of
        // Orvane::Media::AudioDeviceRole reads orv::vector<AudioDeviceRole>.
        return "orv::vector<" + declaredTypeOf<typename T::value_type>() + ">";
    } else {
        const std::string name = nameOf<T>();
        const std::string scope = scopeOf(name);
        // The whole scope is compared, so a type in a namespace nested deeper keeps its full name.
        const bool isInside = scope == "Orvane::Media::" || scope == "Orvane::Recording::";
        return isInside ? simpleName(name) : name;
    }
}

// ---- Descriptions

class Describer {
public:
    explicit Describer(Registry& registry) : mRegistry(registry) {}

    /// Enumerations before the records that have fields of them.
    template <typename... Types>
    void add() {
        (addOne<Types>(), ...);
    }

private:
    // The registry gets the simple name in both branches, while the full name stays in use here
    // for mEnums and for the wording of defaults.
    template <typename T>
    void addOne() {
        const std::string name = nameOf<T>();
        if constexpr (std::is_enum_v<T>) {
            std::vector<std::string> values;
            for (const auto& each : EnumNames<T>::kAll) values.emplace_back(each.shortName());
            mRegistry.addEnum(simpleName(name), std::move(values));
            // Full names, because EventType and MediaType occur in more than one namespace and the
            // simple name could not tell them apart.
            mEnums.insert(name);
        } else {
            std::vector<FieldTexts> fields;
            // The values visited below are the defaults to be described. The braces set plain
            // members without an initialiser to zero, unless the type has a constructor of its
            // own.
            const T record{};
            forEachField(record, [&](const char* field, const auto& value, unsigned) {
                fields.push_back(describeField(name, field, value));
            });
            mRegistry.addType(simpleName(name), std::move(fields));
        }
    }

    // Derives all texts first, then lets the tables overwrite them. The record comes with its
    // namespace, which wordingOf needs; the tables are searched by the simple name.
    template <typename T>
    FieldTexts describeField(const std::string& record, const std::string& field, const T& value) {
        const std::string simpleRecord = simpleName(record);
        FieldTexts texts{field, declaredTypeOf<T>(), schemaTypeOf<T>(),
                         defaultTextOf(record, value)};
        // The search does not stop at a match, so a later row for one record overrules an earlier
        // one for any record.
        for (const auto& alias : kAliases) {
            if (field == alias.field && (!*alias.record || simpleRecord == alias.record)) {
                texts.declaredType = alias.declaredType;
            }
        }
        constexpr bool isText = std::is_same_v<T, orv::string>;
        for (const auto& known : kDefaults) {
            // A row without a field touches orv::string fields only: in SipConversationSettings
            // each of them changes from {} to "", while numbers and flags keep their derived
            // default.
            if (simpleRecord == known.record && (*known.field ? field == known.field : isText)) {
                texts.defaultText = known.text;
            }
        }
        if (std::ranges::count(
                kNumbers, std::pair<std::string_view, std::string_view>(simpleRecord, field))) {
            // Overrules "string" for an enumeration that has been added. The default text still
            // names the enumerator.
            texts.schemaType = "integer";
        }
        return texts;
    }

    // The answer for an enumeration depends on what has been added so far, hence the order in
    // addCatalogue. Whatever is no enumeration, array, list or described record ends as "auto".
    template <typename T>
    std::string schemaTypeOf() const {
        if constexpr (std::is_enum_v<T>) return mEnums.contains(nameOf<T>()) ? "string" : "integer";
        if constexpr (std::is_array_v<T>) return "string";
        if constexpr (isList<T>) return "array";
        return DescribedRecord<T> ? "object" : "auto";
    }

    // Writes the default as C++ source would. Numbers, flags and enumerations show the actual
    // value; texts and arrays get a fixed wording whatever they hold.
    template <typename T>
    std::string defaultTextOf(const std::string& record, const T& value) const {
        if constexpr (std::is_enum_v<T>) {
            // The enumerator is put into the namespace around its type, not into the type itself:
            // a value X of Orvane::Media::EventType becomes Orvane::Media::X.
            return wordingOf(record, scopeOf(nameOf<T>()) + EnumNames<T>::nameOf(value));
        } else if constexpr (std::is_same_v<T, bool>) {
            // Has to come before the arithmetic branch, which accepts bool too and would print 1
            // or 0.
            return value ? "true" : "false";
        } else if constexpr (std::is_arithmetic_v<T>) {
            return (std::ostringstream() << value).str();
        } else if constexpr (std::is_same_v<T, orv::string>) {
            // The value is not looked at, so a text with a default of its own needs a row in
            // kDefaults, as userAgent has.
            return "{}";
        } else if constexpr (std::is_array_v<T>) {
            return R"("")";
        } else if constexpr (isList<T>) {
            // Of a list, the type of an element; but nobody looks up others than enumerations.
            const std::string element = declaredTypeOf<typename T::value_type>();
            return mEnums.contains(element) ? element : "";
        } else {
            return "";
        }
    }

    /// The settings of accounts and calls write enumerators with their namespace. All others leave
    /// out their own.
    static std::string wordingOf(const std::string& record, const std::string& enumerator) {
        // For Orvane::Media::X, a record in Orvane::Media gets X. A record in Orvane::SipAccount
        // gets the whole name, as the prefix differs, and would even for its own enumerators
        // unless it is a snapshot.
        const std::string scope = scopeOf(record);
        const bool isWhole =
            (scope == "Orvane::SipAccount::" || scope == "Orvane::SipConversation::") &&
            !record.ends_with("Snapshot");
        return !isWhole && enumerator.starts_with(scope) ? enumerator.substr(scope.size())
                                                         : enumerator;
    }

    // Not owned: the registry has to outlive the describer.
    Registry& mRegistry;
    // Full names of the enumerations added so far. It only grows.
    std::set<std::string> mEnums;
};

}  // namespace

void addCatalogue(Registry& registry) {
    // One describer serves the whole run, so records added late still find the enumerations of the
    // first calls.
    Describer describer(registry);
    describer.add<LogLevel, NetworkTransport>();
    {
        using namespace SipAccount;
        describer.add<SipResponseType, SipParameterType, SipAccountTransportType,
                      SipAccountSessionTimerMode, StunServerSourceType, SipAccount::IpVersion,
                      SipAccount::SSLVersion, KeepAliveMode, TunnelType, TunnelTransportType,
                      TunnelMediaTransportType, TransportHoldover, NetworkChangeFilter,
                      TunnelConfig, SipAccountSettings, SipTLSConnectionInfo>();
    }
    describer.add<SipHeader, DialogId, EventQueueRegistration>();
    describer.add<SipEvent::SipSubscriptionEndReason, SipEvent::SipSubscriptionState>();
    {
        using namespace SipConversation;
        // The directive ends with its block. MediaType and MediaDirection here and in the
        // PeerConnection block below are therefore each block's own.
        describer.add<AudioCodec, VideoCodec, HistoryInfo, ConversationState, ConversationType,
                      ConversationEndReason, MediaType, MediaDirection, MediaEncryptionMode,
                      MediaCryptoSuite, MediaEncryptionOptions, MediaInfo, DtmfMode,
                      NatTraversalMode, HoldMode, PrackMode, NatTraversalServerSourceType,
                      NatTraversalServerType, AnswerMode, AnswerModeSettings,
                      NetworkChangeHandoverMode, Geolocation, SipConversationSettings>();
    }
    {
        using namespace Media;
        describer.add<AudioDeviceRole, AudioDeviceType, EchoCancellationMode, NoiseSuppressionMode,
                      VadMode, AudioDeviceInfo, AudioDeviceListUpdatedEvent, AudioCodecInfo,
                      AudioCodecListUpdatedEvent, AudioDeviceVolumeEvent, PlaySoundResult>();
    }
    {
        using namespace Recording;
        describer.add<RecordingStopReason, RecordingStreams, RecordingStreamError,
                      RecordingStoppedEvent, RecorderFilenameInfo, RecorderFilenamesEvent>();
    }
    // The event enumeration goes first, ready for the snapshot. The same pairing recurs below for
    // calls, audio, presence, peer connections and recorders.
    describer.add<SipAccount::EventType, SipAccount::AccountSnapshot>();
    {
        using namespace PeerConnection;
        describer.add<MediaType, MediaDirection, SignalingState, MediaEncryptionMode,
                      MediaCryptoSuite, SecureMediaMode, NatTraversalMode, NatTraversalServerType,
                      SessionDescriptionType, MediaEncryptionOptions, MediaCodec,
                      PeerConnectionMediaInfo, PeerConnectionSettings, SessionDescription>();
    }
    describer.add<Media::AudioLayers, Media::MediaStackSettings, Media::DevicePerformanceProfile,
                  SipMessageWaitingIndication::SipMWISubscriptionSettings, Media::G729Config,
                  Media::OpusConfig>();
    describer.add<SipConversation::EventType, SipConversation::ConversationSnapshot>();
    describer.add<PeerConnection::SetLocalSessionDescriptionResult,
                  PeerConnection::SetRemoteSessionDescriptionResult>();
    {
        using namespace SipPresence;
        describer.add<CannedStatus, SipPresenceSubscriptionSettings, SipPresencePublicationSettings,
                      StatusUpdateParameters, SipPresenceEventType, SipPresenceSnapshot>();
    }
    describer.add<Media::EventType, Media::AudioSnapshot>();
    {
        using namespace SipMessageWaitingIndication;
        describer.add<EventType, MessageWaitingItemType, MessageWaitingItemSnapshot,
                      MWISubscriptionSnapshot>();
    }
    describer.add<PeerConnection::EventType, PeerConnection::PeerConnectionSnapshot>();
    describer.add<NetworkChangeEventType, NetworkChangeSnapshot>();
    // RecorderSnapshot gets the declared type of its handle from kAliases, written without a
    // namespace like the other recording types.
    describer.add<Recording::EventType, Recording::RecorderSnapshot>();
}

}  // namespace Orvane::Schema
