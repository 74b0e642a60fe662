/*
 * Holds the data of a usage report in plain structs and describes each of them for the XML writer.
 * The structs nest from UsageReport down to single accounts and calls; the RECORD blocks give the
 * XML names, the traits and the order of the output. A field is written only if its block names
 * it, so a new member needs an entry there as well. An optional keeps "not known" apart from 0 or
 * false, while a plain number or bool is written whenever its record is.
 */
#pragma once

#include <orvane/AnalyticsManager.h>

#include <optional>
#include <string>
#include <vector>

#include "base/Record.h"

// What a report looks like. Its XML follows from these descriptions: a value is an element `data`
// with its name, a record an element with that name, a list one that ends in "_list". What has no
// value is left out, but a section of the report always stands there.

namespace Orvane {
namespace Analytics {

/// What sets a field of a report apart.
enum UsageTraits : unsigned {
    // Separate bits, which the writer tests in this order: a field with both would be an
    // attribute.
    kAttribute = 1u << 8,  ///< of the element around it
    kLongText = 1u << 9,   ///< an element with the text in it
};

struct GeneralItem : GeneralStats {
    orv::string xmlTemplateVersion = "1.8";
};

struct AccountSettingsItem {
    std::string id;  ///< "SIP.3", "XMPP.4"
    std::string domain, username, outboundProxy, protocol;
    // Plain, like sipSimpleSupported, so an account shows "false" here even if nobody has set it.
    bool enabled = false;
    std::optional<unsigned> sipRefreshCellInterval, sipRefreshWifiInterval;
    bool sipSimpleSupported = true;
    std::string signalingTransport;
};

struct SettingsItem {
    std::string runInBackground, allowDataOverMobileDataNetwork, allowVoipOverMobileDataNetwork,
        directoryConfiguration, historyDefaultAccount;
    std::vector<AccountSettingsItem> accounts;
};

struct AccountActivityItem {
    std::string accountid;
    std::optional<int> outgoingIms, incomingIms, failedRegistrations;
};

struct VideoItem {
    std::string device, codec;
    // Once a call has a VideoItem its size is written, even as 0.
    int width = 0, height = 0;
};

struct CallItem {
    std::string accountid;
    std::optional<std::int64_t> callStart;  ///< seconds since 1970
    std::optional<std::int64_t> callDuration;
    std::optional<bool> incoming, callSuccessful;
    std::string failedDialedCallReason;
    std::optional<int> numDigitsDialed;
    std::optional<bool> callTransfer, localConference;
    std::optional<int> maxConferenceParticipants;
    std::optional<bool> videoConference;
    std::string audioInCodec, audioOutCodec, mediaEncryption;
    std::optional<bool> recordedCall;
    std::string usbDevice;
    // Without a value the whole element is missing, not only its fields.
    std::optional<VideoItem> videoOut, videoIn;
    std::optional<bool> oneWayAudio, poorNetworkQualityIndicated;
    std::string dataNetworkType;
    std::optional<bool> callHoldUsed, networkIpChange;
    std::string callOrigin, qualityReport;
};

struct PresenceItem {
    std::optional<std::uint32_t> numContacts, numContactsWithPresence;
};
struct ProvisioningItem {
    std::optional<std::uint32_t> successfulProvisionAttempts, failedProvisionAttempts;
};
struct StabilityItem {
    std::optional<std::uint32_t> numCrashes;
};

struct ActivityItem {
    std::vector<AccountActivityItem> accounts;
    std::vector<CallItem> calls;
    // Not optional, like the two after it, so their elements stand in the report even when they
    // are empty.
    PresenceItem presence;
    ProvisioningItem provisioning;
    StabilityItem stability;
};

struct UsageReport {
    std::string version = "1.0";
    // Text, because the writer makes attributes only of std::string. An empty one is left out.
    std::string start, end;  ///< seconds since 1970
    GeneralItem general;
    SettingsItem settings;
    ActivityItem activity;
};

RECORD(GeneralItem) {
    FIELDS(deviceUUID, clientVersion, installationDate, osType, osVersion, hardwareModel,
           clientPublicIpAddress, clientLaunchTime, xmlTemplateVersion, language, timezone,
           serialNumber);
}

RECORD(AccountSettingsItem) {
    FIELD(id, kAttribute);
    FIELDS(domain, username, outboundProxy, protocol, enabled, sipRefreshCellInterval,
           sipRefreshWifiInterval, sipSimpleSupported, signalingTransport);
}

RECORD(SettingsItem) {
    FIELDS(runInBackground, allowDataOverMobileDataNetwork, allowVoipOverMobileDataNetwork,
           directoryConfiguration, historyDefaultAccount);
    // The name is that of one item; the writer adds "_list" for the element around them.
    visit("account", &Record::accounts);
}

RECORD(AccountActivityItem) {
    FIELD(accountid, kAttribute);
    FIELDS(outgoingIms, incomingIms, failedRegistrations);
}

RECORD(VideoItem) {
    FIELDS(device, codec, width, height);
}

RECORD(CallItem) {
    FIELD(accountid, kAttribute);
    FIELDS(callStart, callDuration, incoming, callSuccessful, failedDialedCallReason,
           numDigitsDialed, callTransfer, localConference, maxConferenceParticipants,
           videoConference, audioInCodec, audioOutCodec, mediaEncryption, recordedCall, usbDevice,
           videoOut, videoIn, oneWayAudio, poorNetworkQualityIndicated, dataNetworkType,
           callHoldUsed, networkIpChange, callOrigin);
    visit("vqm_report", &Record::qualityReport, kLongText);
}

RECORD(PresenceItem) {
    FIELDS(numContacts, numContactsWithPresence);
}
RECORD(ProvisioningItem) {
    FIELDS(successfulProvisionAttempts, failedProvisionAttempts);
}
RECORD(StabilityItem) {
    FIELDS(numCrashes);
}

RECORD(ActivityItem) {
    visit("account", &Record::accounts);
    // Calls of all accounts share one call_list, and each carries its accountid as an attribute.
    visit("call", &Record::calls);
    FIELDS(presence, provisioning, stability);
}

// The attributes end up in the opening tag of the root element. Settings and activity have other
// names in the XML than in the struct.
RECORD(UsageReport) {
    FIELD(version, kAttribute);
    FIELD(start, kAttribute);
    FIELD(end, kAttribute);
    FIELD(general);
    visit("settings_data", &Record::settings);
    visit("activity_data", &Record::activity);
}

std::string toXml(const UsageReport& report);

}  // namespace Analytics
}  // namespace Orvane
