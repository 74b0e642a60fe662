/*
 * Supplies the fixed constants that say whose a log line is, handed to LOG_AT or Log::write as
 * references to their base class. Each is declared inside the class and defined below it, with its
 * name padded to one width. No constant sets a level of its own, so Log::isOn measures them all
 * against the log's level. They are built at compile time, so code that runs before main may log
 * with them.
 */
#pragma once

#include "Log.h"

namespace Orvane {

/// The subsystems under which the library's modules log. All names have one width, so the columns
/// of a log line up.
class LogSubsystem : public resip::Subsystem {
public:
    // Only declared here, because the class is still incomplete and cannot hold constexpr members
    // of its own type. A new subsystem needs a name in this list and a definition below: with the
    // declaration alone, code that logs with it compiles but does not link.
    static const LogSubsystem PHONE, MEDIA_STACK, SIP_ACCOUNT, MEDIA, SIP_CALL, PTT, SIP_EVENT,
        SIP_PRESENCE, SIP_BLF, SIP_MWI, SIP_FILETRANSFER, SIP_CHAT, SIP_DIALOGEVENT, SIP_REGEVENT,
        XMPP_STACK, XMPP_CONNECTION, XMPP_ACCOUNT, XMPP_CHAT, XMPP_ROSTER, XMPP_FILETRANSFER,
        XMPP_GROUPCHAT, XMPP_VCARD, XMPP_OPENSSL, XMPP_PUSH, REMOTE_SYNC, DOVRIN, BI_EVENTS, PVX,
        UEM, PEERCONNECTION, PROVISIONING, REMOTE_CONTROL, BROADSOFT_XSI, EXTERNAL, WATCHDOG,
        MARVOLT_UEM, LDAP, PUSH_SERVER, WATCHERINFO, CONF_CONNECTOR, CALL_QUALITY, PUBLIC_API,
        MESSAGE_STORE, WEBSOCKET_SERVER, FILE, BACKGROUNDING;

private:
    // The length of the longest name, XMPP_FILETRANSFER. A longer one means raising this and
    // padding every literal below again. It stands before the constructor, whose parameter type
    // uses it.
    static constexpr std::size_t kWidth = 17;
    // Takes an array of exactly 18 chars, 17 and the closing zero, so a literal of another length
    // does not compile. Passing the length keeps that zero out of the view. The view points into
    // the literal, which lives as long as the program.
    explicit constexpr LogSubsystem(const char (&name)[kWidth + 1]) : Subsystem({name, kWidth}) {}
};

// Twelve blanks and five letters make 17. The blanks are part of name(), so comparing that with
// "PHONE" gives false. Being inline, the constant is one object for all source files that include
// it.
inline constexpr LogSubsystem LogSubsystem::PHONE{"            PHONE"};
inline constexpr LogSubsystem LogSubsystem::MEDIA_STACK{"      MEDIA_STACK"};
inline constexpr LogSubsystem LogSubsystem::SIP_ACCOUNT{"      SIP_ACCOUNT"};
inline constexpr LogSubsystem LogSubsystem::MEDIA{"            MEDIA"};
inline constexpr LogSubsystem LogSubsystem::SIP_CALL{"         SIP_CALL"};
inline constexpr LogSubsystem LogSubsystem::PTT{"              PTT"};
inline constexpr LogSubsystem LogSubsystem::SIP_EVENT{"        SIP_EVENT"};
inline constexpr LogSubsystem LogSubsystem::SIP_PRESENCE{"     SIP_PRESENCE"};
inline constexpr LogSubsystem LogSubsystem::SIP_BLF{"          SIP_BLF"};
inline constexpr LogSubsystem LogSubsystem::SIP_MWI{"          SIP_MWI"};
inline constexpr LogSubsystem LogSubsystem::SIP_FILETRANSFER{" SIP_FILETRANSFER"};
inline constexpr LogSubsystem LogSubsystem::SIP_CHAT{"         SIP_CHAT"};
inline constexpr LogSubsystem LogSubsystem::SIP_DIALOGEVENT{"  SIP_DIALOGEVENT"};
inline constexpr LogSubsystem LogSubsystem::SIP_REGEVENT{"     SIP_REGEVENT"};
inline constexpr LogSubsystem LogSubsystem::XMPP_STACK{"       XMPP_STACK"};
inline constexpr LogSubsystem LogSubsystem::XMPP_CONNECTION{"  XMPP_CONNECTION"};
inline constexpr LogSubsystem LogSubsystem::XMPP_ACCOUNT{"     XMPP_ACCOUNT"};
inline constexpr LogSubsystem LogSubsystem::XMPP_CHAT{"        XMPP_CHAT"};
inline constexpr LogSubsystem LogSubsystem::XMPP_ROSTER{"      XMPP_ROSTER"};
inline constexpr LogSubsystem LogSubsystem::XMPP_FILETRANSFER{"XMPP_FILETRANSFER"};
inline constexpr LogSubsystem LogSubsystem::XMPP_GROUPCHAT{"   XMPP_GROUPCHAT"};
inline constexpr LogSubsystem LogSubsystem::XMPP_VCARD{"       XMPP_VCARD"};
inline constexpr LogSubsystem LogSubsystem::XMPP_OPENSSL{"     XMPP_OPENSSL"};
inline constexpr LogSubsystem LogSubsystem::XMPP_PUSH{"        XMPP_PUSH"};
inline constexpr LogSubsystem LogSubsystem::REMOTE_SYNC{"      REMOTE_SYNC"};
inline constexpr LogSubsystem LogSubsystem::DOVRIN{"           DOVRIN"};
inline constexpr LogSubsystem LogSubsystem::BI_EVENTS{"        BI_EVENTS"};
inline constexpr LogSubsystem LogSubsystem::PVX{"              PVX"};
inline constexpr LogSubsystem LogSubsystem::UEM{"              UEM"};
inline constexpr LogSubsystem LogSubsystem::PEERCONNECTION{"   PEERCONNECTION"};
inline constexpr LogSubsystem LogSubsystem::PROVISIONING{"     PROVISIONING"};
inline constexpr LogSubsystem LogSubsystem::REMOTE_CONTROL{"   REMOTE_CONTROL"};
inline constexpr LogSubsystem LogSubsystem::BROADSOFT_XSI{"    BROADSOFT_XSI"};
inline constexpr LogSubsystem LogSubsystem::EXTERNAL{"         EXTERNAL"};
inline constexpr LogSubsystem LogSubsystem::WATCHDOG{"         WATCHDOG"};
inline constexpr LogSubsystem LogSubsystem::MARVOLT_UEM{"      MARVOLT_UEM"};
inline constexpr LogSubsystem LogSubsystem::LDAP{"             LDAP"};
inline constexpr LogSubsystem LogSubsystem::PUSH_SERVER{"      PUSH_SERVER"};
inline constexpr LogSubsystem LogSubsystem::WATCHERINFO{"      WATCHERINFO"};
inline constexpr LogSubsystem LogSubsystem::CONF_CONNECTOR{"   CONF_CONNECTOR"};
inline constexpr LogSubsystem LogSubsystem::CALL_QUALITY{"     CALL_QUALITY"};
inline constexpr LogSubsystem LogSubsystem::PUBLIC_API{"       PUBLIC_API"};
inline constexpr LogSubsystem LogSubsystem::MESSAGE_STORE{"    MESSAGE_STORE"};
inline constexpr LogSubsystem LogSubsystem::WEBSOCKET_SERVER{" WEBSOCKET_SERVER"};
// Does not clash with the FILE of <cstdio>, which is a type outside this class.
inline constexpr LogSubsystem LogSubsystem::FILE{"             FILE"};
inline constexpr LogSubsystem LogSubsystem::BACKGROUNDING{"    BACKGROUNDING"};

}  // namespace Orvane
