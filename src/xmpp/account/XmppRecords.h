/*
 * Lists, record by record, the fields that make up an XMPP account's settings, its status event
 * with the TLS details, and the data forms. The RECORD blocks hold no values and no logic, just
 * names of members, and for the settings also marks that go with them.
 */
#pragma once

#include <orvane/XmppAccountHandler.h>
#include <orvane/XmppAccountSettings.h>
#include <orvane/XmppDataForm.h>

#include "base/Record.h"

// What the records of XMPP accounts consist of.
namespace Orvane {
namespace XmppAccount {

// Each setting has a FIELD of its own, because the marks differ from one to the next; the records
// below have none and use FIELDS.
RECORD(XmppAccountSettings) {
    FIELD(username, kNeedsRestart);
    FIELD(domain, kNeedsRestart);
    // The one setting marked kSecret. Marks are joined with |, so a new password is marked as
    // needing a restart too.
    FIELD(password, kSecret | kNeedsRestart);
    FIELD(proxy, kNeedsRestart);
    FIELD(port, kNeedsRestart);
    FIELD(resource, kNeedsRestart);
    FIELD(priority, kNeedsRestart);
    FIELD(softwareName, kNeedsRestart);
    FIELD(softwareVersion, kNeedsRestart);
    FIELD(softwareOS, kNeedsRestart);
    FIELD(identityCategory, kNeedsRestart);
    FIELD(identityType, kNeedsRestart);
    FIELD(connectTimeOut, kNeedsRestart);
    FIELD(connectRandomInterval, kNeedsRestart);
    FIELD(keepAliveTime, kNeedsRestart);
    FIELD(usePingKeepAlive, kNeedsRestart);
    FIELD(fileTransfileProxies, kNeedsRestart);
    FIELD(enableLocalSocks5Proxy, kNeedsRestart);
    FIELD(enableRemoteStreamHostDiscovery, kNeedsRestart);
    FIELD(httpFileUploadTransferRate, kNeedsRestart);
    FIELD(sslVersion, kNeedsRestart);
    FIELD(cipherSuite, kNeedsRestart);
    FIELD(ignoreCertVerification, kNeedsRestart);
    FIELD(additionalCertPeerNames, kNeedsRestart);
    FIELD(acceptedCertPublicKeys, kNeedsRestart);
    FIELD(requiredCertPublicKeys, kNeedsRestart);
    FIELD(logXmppStanzas, kNeedsRestart);
    FIELD(ipVersion, kNeedsRestart);
    FIELD(nameServers, kNeedsRestart);
    FIELD(additionalNameServers, kNeedsRestart);
    FIELD(enableStreamManagement, kNeedsRestart);
    FIELD(enableStreamResumption, kNeedsRestart);
    FIELD(maxStreamResumptionTimeout, kNeedsRestart);
    // These two have no kNeedsRestart, unlike the switches for stream management above.
    FIELD(streamManagementId);
    FIELD(streamManagementSequence);
    FIELD(publishInitialPresenceAsAvailable, kNeedsRestart);
    FIELD(fallbackOnResourceConflict, kNeedsRestart);
    FIELD(enableCompression, kNeedsRestart);
    FIELD(enableXmppPresence, kNeedsRestart);
    FIELD(enableXmppStanza, kNeedsRestart);
    FIELD(unrequestedAckSendIntervalSec, kNeedsRestart);
    FIELD(enableSeeOtherHost, kNeedsRestart);
    FIELD(logTlsEncryptionKey, kNeedsRestart);
    // From here on no setting is marked kNeedsRestart; a new one that does need it has to say so
    // itself.
    FIELD(legacyChatXepSupport);
    FIELD(enableChatDeliveryReceipts);
    FIELD(enableChatReadReceipts);
    FIELD(supportChatMessageStyling);
    FIELD(enableGroupChatDeliveryReceipts);
    FIELD(enableGroupChatReadReceipts);
}

RECORD(XmppTLSConnectionInfo) {
    FIELDS(certificateStatus, issuer, server, peerNames, protocol, cipher, mac, compression,
           publicKey);
}

RECORD(XmppAccountStatusChangedEvent) {
    FIELDS(accountStatus, errorCode, errorText, tlsInfo, remote);
}

RECORD(XmppDataFormField) {
    FIELDS(type, name, required, label, values);
}

RECORD(XmppDataForm) {
    FIELDS(type, instructions, title, fields);
}

}  // namespace XmppAccount
}  // namespace Orvane
