#pragma once

#include <map>
#include <memory>

#include "Invitation.h"
#include "account/AppDialogSetFactory.h"
#include "feature/FeatureEngine.h"

namespace Orvane::Sessions {

/// Base of an engine that has one kind of Invitation: chats, or file transfers. `Session` is made
/// with the engine, the dialog layer and a handle, and has
///
///     static bool isOffered(const resip::SipMessage& invite);  // whether it is for this engine
///     static constexpr int kUsage;                             // of AddressTransformContext
template <typename Module, typename Engine, typename Session>
class SessionEngine : public FeatureEngine<Module> {
public:
    using State = Invitation::State;

    /// Null when there is none any more.
    Session* find(unsigned int handle) const {
        const auto entry = mSessions.find(handle);
        const bool isThere = entry != mSessions.end() && entry->second->state() != State::Ended;
        return isThere ? entry->second : nullptr;
    }
    /// False while the account is disabled.
    bool create(unsigned int handle) {
        if (!this->mDum) return false;
        mNotStarted[handle] = std::make_unique<Session>(self(), *this->mDum, handle);
        return true;
    }
    void addParticipant(Session& session, const orv::string& address) {
        resip::NameAddr peer;
        if (this->mAccount.readTarget(address, Session::kUsage, peer)) {
            session.peer = peer;
        } else {
            self().fireError(session,
                             "Failed to parse participant URI '" + std::string(address) + "'");
        }
    }
    void reject(Session& session, unsigned int status) {
        if (session.state() != State::Offered) return;
        if (status < 300 || status > 699) {
            return self().fireError(session,
                                    "Invalid statusCode for reject: " + std::to_string(status));
        }
        session.reject(static_cast<int>(status));
    }
    /// The module takes the connections with it.
    void disown() {
        finishAll();
        FeatureEngine<Module>::disown();
    }
    void end(Session& session) {
        const State before = session.state();
        // The peer may have died, or a server on the way, and nobody would say so for a while.
        const bool isUnanswered = before == State::Created || before == State::Calling;
        if (isUnanswered) session.finish(Invitation::EndReason::LocalBye);
        if (before == State::Created) {
            mNotStarted.erase(session.handle);
        } else {
            session.end();
        }
    }

    // ---- For the sessions

    SipAccount::Account& account() const { return this->mAccount; }
    Module* module() const { return this->mModule; }  ///< null when it has gone
    void add(Session& session) { mSessions[session.handle] = &session; }
    void remove(Session& session) { mSessions.erase(session.handle); }

protected:
    SessionEngine(Module* module, SipAccount::Account& account)
        : FeatureEngine<Module>(module, account) {}

    /// The dialog layer is about to own it.
    void letGo(Session& session) { mNotStarted.extract(session.handle).mapped().release(); }
    const std::map<unsigned int, Session*>& sessions() const { return mSessions; }

    void adornMasterProfile(resip::MasterProfile& profile) override {
        for (const auto method : {resip::INVITE, resip::ACK, resip::CANCEL, resip::BYE}) {
            profile.addSupportedMethod(method);
        }
    }
    void registerSdkDialogSetFactory(SipAccount::AppDialogSetFactory& factory) override {
        factory.addDelegate(std::make_shared<DialogFactory>(self()), false);
    }
    void onRegistrationSuccess(const SipAccount::SipRegistrationSuccessEvent& event) override {
        if (event.continuity == SipAccount::Continuity::Unbroken) return;
        for (const auto& [handle, session] : mSessions) session->onAccountBack();
    }
    void onDumBeingDestroyed() override {
        finishAll();  // the dialog layer says goodbye to the peers by itself
        mNotStarted.clear();
        FeatureEngine<Module>::onDumBeingDestroyed();
    }

private:
    class DialogFactory final : public SipAccount::AppDialogFactoryDelegate {
    public:
        explicit DialogFactory(Engine& engine) : mEngine(engine) {}
        bool isMyMessage(const resip::SipMessage& request) override {
            return request.method() == resip::INVITE && Session::isOffered(request);
        }
        std::unique_ptr<resip::AppDialogSet> createAppDialogSet(resip::DialogUsageManager& dum,
                                                                const resip::SipMessage&) override {
            return std::make_unique<Session>(mEngine, dum, Module::nextHandle());
        }

    private:
        Engine& mEngine;
    };

    void finishAll() {
        for (const auto& [handle, session] : std::map(mSessions)) {
            session->finish(Invitation::EndReason::LocalBye);
        }
    }
    Engine& self() { return static_cast<Engine&>(*this); }

    std::map<unsigned int, Session*> mSessions;
    std::map<unsigned int, std::unique_ptr<Session>> mNotStarted;
};

}  // namespace Orvane::Sessions
