#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "base/Data.h"
#include "sip/message/MethodTypes.h"
#include "sip/message/Mime.h"
#include "sip/message/NameAddr.h"
#include "sip/message/ParserContainer.h"
#include "sip/transport/MessageDecorator.h"

namespace resip {

/// What a user agent says and does, setting by setting. One that is not set here has the value of
/// the base profile, and in the end its default. Shared; changes act on later messages. Of the
/// stack's thread.
///
/// Every setting X comes with `setX(value)`, `getX()` and `unsetX()`.
class Profile {
public:
    explicit Profile(std::shared_ptr<const Profile> base = nullptr) : mBase(std::move(base)) {}
    virtual ~Profile() = default;

#define PROFILE_SETTING(Type, Name, Default)                              \
public:                                                                   \
    void set##Name(Type value) {                                          \
        m##Name = std::move(value);                                       \
    }                                                                     \
    void unset##Name() {                                                  \
        m##Name.reset();                                                  \
    }                                                                     \
    Type get##Name() const {                                              \
        return m##Name ? *m##Name : mBase ? mBase->get##Name() : Default; \
    }                                                                     \
                                                                          \
private:                                                                  \
    std::optional<Type> m##Name;                                          \
                                                                          \
public:

    // Routing
    PROFILE_SETTING(std::optional<Uri>, OutboundProxy, std::nullopt)
    /// Also for requests inside dialogs.
    PROFILE_SETTING(bool, ForceOutboundProxyOnAllRequestsEnabled, false)
    /// As a Route header, instead of the next hop alone.
    PROFILE_SETTING(bool, ExpressOutboundAsRouteSetEnabled, false)
    /// Where we can be reached, for Contact. None: the address that a request leaves from.
    PROFILE_SETTING(std::optional<Uri>, OverrideHostAndPort, std::nullopt)
    PROFILE_SETTING(Data, FixedTransportInterface, Data())

    // Registration; times in seconds
    PROFILE_SETTING(std::uint32_t, DefaultRegistrationTime, 3600)
    PROFILE_SETTING(std::uint32_t, DefaultMaxRegistrationTime, 0)  // 0: whatever is granted
    PROFILE_SETTING(std::uint32_t, DefaultRegistrationRetryTime, 0)
    PROFILE_SETTING(bool, IgnoreRegistrationRetryAfter, false)
    /// Accepts an answer that does not list our contact.
    PROFILE_SETTING(bool, AllowBadRegistrationEnabled, false)
    PROFILE_SETTING(bool, RportEnabled, true)
    PROFILE_SETTING(bool, RinstanceEnabled, true)
    PROFILE_SETTING(Data, FixedRinstance, Data())
    PROFILE_SETTING(Data, InstanceId, Data())
    PROFILE_SETTING(std::uint32_t, RegId, 0)
    PROFILE_SETTING(bool, ClientOutboundEnabled, false)
    PROFILE_SETTING(bool, GruuEnabled, false)

    // Other times, in seconds
    PROFILE_SETTING(std::uint32_t, DefaultSessionTime, 1800)
    /// 0: our INVITE asks for a session timer and we refresh; 1: only a peer that asks gets one.
    PROFILE_SETTING(int, DefaultSessionTimerMode, 0)
    PROFILE_SETTING(std::uint32_t, DefaultStaleCallTime, 180)
    PROFILE_SETTING(std::uint32_t, DefaultStaleReInviteTime, 40)
    PROFILE_SETTING(std::uint32_t, DefaultSubscriptionTime, 3600)
    PROFILE_SETTING(std::uint32_t, DefaultPublicationTime, 3600)
    PROFILE_SETTING(std::uint32_t, KeepAliveTimeForDatagram, 30)  // 0: off
    PROFILE_SETTING(std::uint32_t, KeepAliveTimeForStream, 180)
    /// Milliseconds: our 2xx to an INVITE is not repeated more often.
    PROFILE_SETTING(std::uint32_t, MinInvite200RetransmitInterval, 0)

    // What we say of ourselves
    /// Its parameters go on every Contact.
    PROFILE_SETTING(NameAddr, UserAgentCapabilities, NameAddr())
    PROFILE_SETTING(Data, UserAgent, Data())

    // Calls
    /// 0: never; 1, 2: 100rel in Supported; 3: in Require.
    PROFILE_SETTING(int, UacReliableProvisionalMode, 0)
    PROFILE_SETTING(int, UasReliableProvisionalMode, 0)
    PROFILE_SETTING(bool, MethodParamInReferToEnabled, false)
    PROFILE_SETTING(bool, ExtraHeadersInReferNotifySipFragEnabled, false)
    PROFILE_SETTING(bool, IgnoreInviteWhileShuttingDown, false)
    PROFILE_SETTING(bool, PrivacyHeaderOnlyForAnonymous, false)
    PROFILE_SETTING(bool, AddCryptoKeyPadding, false)

    PROFILE_SETTING(std::shared_ptr<MessageDecorator>, OutboundDecorator, nullptr)

#undef PROFILE_SETTING

private:
    const std::shared_ptr<const Profile> mBase;
};

/// One identity: who we are, and the passwords that prove it. What is not set is the base's, as
/// that has it at the moment: a registration changes it.
class UserProfile : public Profile {
public:
    explicit UserProfile(std::shared_ptr<const Profile> base = nullptr)
        : Profile(base), mBase(std::dynamic_pointer_cast<const UserProfile>(base)) {}

    struct DigestCredential {
        Data realm;
        Data user;
        Data password;
        bool isA1 = false;  ///< the password is already MD5(user:realm:password), in hex
    };

    /// A profile of its own with the same values.
    virtual std::shared_ptr<UserProfile> clone() const {
        return std::make_shared<UserProfile>(*this);
    }
    /// This identity, hidden: From is anonymous and Privacy asks for more. With
    /// `PrivacyHeaderOnlyForAnonymous`, hiding is all left to a server that has to know the caller.
    std::shared_ptr<UserProfile> anonymousProfile() const;
    bool isAnonymous() const { return mAnonymous; }

    void setDefaultFrom(NameAddr from) { mDefaultFrom = std::move(from); }
    const NameAddr& getDefaultFrom() const { return get(&UserProfile::mDefaultFrom); }

    void setDigestCredential(Data realm, Data user, Data password, bool isA1 = false);
    void clearDigestCredentials() { mCredentials.reset(); }
    const std::vector<DigestCredential>& digestCredentials() const {
        return get(&UserProfile::mCredentials);
    }

    void setServiceRoute(ParserContainer<NameAddr> route) { mServiceRoute = std::move(route); }
    const ParserContainer<NameAddr>& getServiceRoute() const {
        return get(&UserProfile::mServiceRoute);
    }

    /// Leads everybody to this very device, wherever it is (RFC 5627). Empty: the registrar gave
    /// none.
    void setPublicGruu(const Uri& gruu) { mPublicGruu = gruu; }
    const Uri& getPublicGruu() const { return get(&UserProfile::mPublicGruu); }

    /// The connection over which the registrar reaches us (RFC 5626); empty when none is bound.
    const Tuple& clientOutboundFlowTuple() const { return get(&UserProfile::mOutboundFlow); }
    void setClientOutboundFlowTuple(const Tuple& flow) { mOutboundFlow = flow; }
    void clearClientOutboundFlowTuple() { mOutboundFlow.reset(); }

    /// REGISTERs carry an Authorization header before any challenge (3GPP TS 24.229).
    void setImsAuthHeader(const Data& userName, const Data& host);
    virtual const Data& getImsAuthUserName() const { return mImsAuthUserName; }
    virtual const Data& getImsAuthHost() const { return mImsAuthHost; }

private:
    template <typename T>
    const T& get(std::optional<T> UserProfile::*value) const {
        static const T none{};
        if (this->*value) return *(this->*value);
        return mBase ? mBase->get(value) : none;
    }

    std::shared_ptr<const UserProfile> mBase;
    std::optional<NameAddr> mDefaultFrom;
    std::optional<std::vector<DigestCredential>> mCredentials;
    std::optional<ParserContainer<NameAddr>> mServiceRoute;
    std::optional<Uri> mPublicGruu;
    std::optional<Tuple> mOutboundFlow;
    Data mImsAuthUserName;
    Data mImsAuthHost;
    bool mAnonymous = false;
};

/// The profile of a whole user agent: what it can do, and what it checks.
class MasterProfile : public UserProfile {
public:
    MasterProfile();

    void addSupportedMethod(MethodTypes method);
    bool isMethodSupported(MethodTypes method) const { return mMethods.contains(method); }
    void clearSupportedMethods() { mMethods.clear(); }
    const std::set<MethodTypes>& allowedMethods() const { return mMethods; }

    void addAllowedEvent(const Data& event) { mEvents.insert(event); }
    void clearAllowedEvents() { mEvents.clear(); }
    const std::set<Data>& allowedEvents() const { return mEvents; }

    void addSupportedMimeType(MethodTypes method, const Mime& type);
    void clearSupportedMimeTypes(MethodTypes method) { mMimeTypes.erase(method); }
    std::vector<Mime> supportedMimeTypes(MethodTypes method) const;

    /// UNKNOWN stands for every method.
    void addSupportedOptionTag(const Data& tag, MethodTypes method = UNKNOWN);
    void removeSupportedOptionTag(const Data& tag, MethodTypes method = UNKNOWN);
    void clearSupportedOptionTags() { mOptionTags.clear(); }
    std::vector<Data> supportedOptionTags(MethodTypes method) const;

    void addSupportedLanguage(const Data& language) { mLanguages.push_back(language); }
    void clearSupportedLanguages() { mLanguages.clear(); }
    const std::vector<Data>& supportedLanguages() const { return mLanguages; }
    void addSupportedEncoding(const Data& encoding) { mEncodings.push_back(encoding); }
    void clearSupportedEncodings() { mEncodings.clear(); }
    const std::vector<Data>& supportedEncodings() const { return mEncodings; }

    bool validateContent = false;          ///< 415 for bodies of other types
    bool validateContentLanguage = false;  ///< 415 for bodies in other languages
    bool validateAccept = false;           ///< 406 when the sender takes nothing that we have

private:
    std::set<MethodTypes> mMethods;
    std::set<Data> mEvents;
    std::map<MethodTypes, std::vector<Mime>> mMimeTypes;
    std::map<MethodTypes, std::vector<Data>> mOptionTags;
    std::vector<Data> mLanguages;
    std::vector<Data> mEncodings;
};

}  // namespace resip
