#pragma once

#include <orvane/DialogId.h>
#include <orvane/HistoryInfo.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace resip {
class Contents;
class NameAddr;
class SipMessage;
class Uri;
}  // namespace resip

namespace Orvane {

/// Between the texts of the API and the types of the SIP stack.
///
/// Addresses of people come out as scheme, user, host and port, without escapes. A header that is
/// absent or broken leaves what it would fill as it was.
class SipHelpers {
public:
    // ---- Texts of the application

    /// False, with `uri` unchanged, for text that is no URI.
    static bool parseUri(const orv::string& text, resip::Uri& uri);
    /// For a URI without name and brackets; others give false and change nothing. Parameters that
    /// no standard defines stay with the address, whatever it becomes.
    static bool parseNameAddr(const orv::string& text, resip::NameAddr& address);

    /// For use between double quotes.
    static orv::string escapeSipString(const orv::string& text);
    /// For use as the user part of a URI.
    static orv::string escapeSipUser(const orv::string& text);

    // ---- Writing into a message

    /// Takes the place of all values of that header. Throws a ParseException for a line break, and
    /// for a name that is none.
    static void setHeader(resip::SipMessage& message, const orv::string& name,
                          const orv::string& value);
    /// Puts a copy beside the body that is there. A multipart body only ever becomes the first.
    static void addContentsToMessage(resip::SipMessage& message, const resip::Contents& contents);

    // ---- Reading from a message

    /// How the caller wants to be answered: RFC 5373.
    struct AnswerMode {
        orv::string value;  ///< "Auto", "Manual", or "" when the caller did not say
        bool isPrivileged = false;
        bool isAuto = false;
        bool isRequired = false;
    };
    static AnswerMode getAnswerMode(const resip::SipMessage& message);

    static DialogId getDialogId(const resip::SipMessage& message);
    /// As it was received, or "".
    static orv::string getFirstAlertInfoOrCallInfo(const resip::SipMessage& message);
    /// As it was received, or "".
    static orv::string getFirstWarning(const resip::SipMessage& message);
    /// Why a call ended, in the words of SIP or of the telephone network: `Q.850;cause=16`. Or "".
    static orv::string getReason(const resip::SipMessage& message);

    /// Who redirected the call last: RFC 5806.
    static void populateDiversion(const resip::SipMessage& message, orv::string& address,
                                  orv::string& displayName, orv::string& reason);
    /// Adds to `infos`.
    static void populateHistoryInfos(const resip::SipMessage& message,
                                     orv::vector<HistoryInfo>& infos);
    /// Replaces `identities`. These are whole URIs, as they were received.
    static void populatePAssertedIdentities(const resip::SipMessage& message,
                                            orv::vector<orv::string>& identities);
    static void populatePCalledPartyId(const resip::SipMessage& message, orv::string& address,
                                       orv::string& displayName);
    static void populateReferredBy(const resip::SipMessage& message, orv::string& address,
                                   orv::string& displayName);
    static void populateSessionId(const resip::SipMessage& message, orv::string& sessionId);
};

}  // namespace Orvane
