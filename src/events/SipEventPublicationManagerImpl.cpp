#include "SipEventPublicationManagerImpl.h"

namespace Orvane {
namespace SipEvent {
namespace {

constexpr unsigned kMostRetrySeconds = 1800;

/// For servers that refuse what they have taken. Without an entity tag the dialog layer sends the
/// whole document again when it is time.
class SipEventIgnoreFailureResponseIncomingFeature final : public resip::DumFeature {
public:
    SipEventIgnoreFailureResponseIncomingFeature(resip::DialogUsageManager& dum,
                                                 const SipEventPublicationManagerImpl& engine)
        : DumFeature(dum), mEngine(engine) {}

    ProcessingResult process(resip::Message* message) override {
        auto* const response = dynamic_cast<resip::SipMessage*>(message);
        if (response && response->isResponse() && response->method() == resip::PUBLISH &&
            mEngine.ignoresFailure(*response)) {
            response->header(resip::h_StatusLine).setStatusCode(200);
            response->remove(resip::h_SIPETag);
            response->remove(resip::h_Expires);
        }
        return ProcessingResult::FeatureDone;
    }

private:
    const SipEventPublicationManagerImpl& mEngine;  ///< outlives the dialog layer
};

std::pair<std::string, resip::Data> keyOf(const SipEventPublicationCreationInfo& publication) {
    return {publication.package, publication.targets.front().uri().text()};
}

PublicationFailureReason reasonOf(const resip::SipMessage& response) {
    switch (response.header(resip::h_StatusLine).statusCode() / 100) {
        case 4:
            return PublicationFailureReason_RequestFailure;
        case 5:
            return PublicationFailureReason_ServerFailure;
        default:
            return PublicationFailureReason_Unknown;
    }
}

}  // namespace

// ---- Records

SipEventPublicationManagerImpl::Publication* SipEventPublicationManagerImpl::of(
    const resip::ClientPublicationHandle& client) {
    const auto entry = mSent.find(client->getAppDialogSet());
    return entry == mSent.end() ? nullptr : find(entry->second);
}

void SipEventPublicationManagerImpl::forget(SipEventPublicationHandle handle) {
    const Publication* const publication = find(handle);
    if (!publication) return;
    LOG_AT(Debug, LogSubsystem::SIP_EVENT,
           "SipEventPublicationManagerImpl::removeCreationInfo(): "
               << this << " removing creation info with publication handle: " << handle);
    mSent.erase(publication->dialogs);
    mRecords.erase(handle);
}

void SipEventPublicationManagerImpl::create(SipEventPublicationHandle handle,
                                            const SipEventPublicationSettings& settings) {
    Publication& publication = mRecords[handle];
    publication.handle = handle;
    publication.package = std::string(settings.eventPackage);
    publication.settings = settings;
}

void SipEventPublicationManagerImpl::fireError(const Publication& publication,
                                               const std::string& text) {
    tellOf(publication, "SipEventPublicationHandler::onError", &SipEventPublicationHandler::onError,
           PublicationErrorEvent{text});
}

// ---- What the application asks for

void SipEventPublicationManagerImpl::addTarget(Publication& publication,
                                               const orv::string& address) {
    resip::NameAddr target;
    if (!SipAccount::Account::readAddress(address, target)) {
        return fireError(publication, "Failed to parse target URI '" + std::string(address) + "'");
    }
    publication.targets.push_back(target);
}

void SipEventPublicationManagerImpl::publish(Publication& publication, const SipEventState& state) {
    if (publication.isEnding) return;
    if (publication.targets.empty()) {
        return fireError(publication, "Cannot publish. No targets have been added");
    }
    const resip::GenericContents body = bodyOf(state, state.content.view());
    if (publication.publication.isValid()) return publication.publication->update(body);
    if (publication.dialogs.isValid()) {
        publication.waiting = body.clone();
        return;
    }
    auto* const dialogs = new resip::AppDialogSet(*mDum);  // the dialog layer's from the next line
    const auto request =
        mDum->makePublication(publication.targets.front(), body, publication.package, 0, dialogs);
    request->header(resip::h_Expires).setNumber(publication.settings.expiresSeconds);
    addParameters(request->header(resip::h_Event), publication.settings.eventParameters);
    // Otherwise the old one would come to light again when this one ends.
    if (const auto old = mLeftBehind.extract(keyOf(publication))) {
        request->header(resip::h_SIPIfMatch).setValue(old.mapped());
    }
    publication.dialogs = dialogs->getHandle();
    mSent[publication.dialogs] = publication.handle;
    mDum->send(request);
}

void SipEventPublicationManagerImpl::end(Publication& publication) {
    if (std::exchange(publication.isEnding, true)) return;
    if (!publication.dialogs.isValid()) return forget(publication.handle);  // nobody knows of it
    publication.dialogs->end();
}

// ---- With the account

void SipEventPublicationManagerImpl::serve(const std::string& package) {
    mDum->addClientPublicationHandler(package, this);
    tell(package, "SipEventPublicationHandler::onReady", &SipEventPublicationHandler::onReady,
         account(), PublicationManagerReadyEvent());
}

void SipEventPublicationManagerImpl::adornMasterProfile(resip::MasterProfile&) {}

void SipEventPublicationManagerImpl::addHandlers(
    const std::shared_ptr<resip::DialogUsageManager>& dum, const std::string& overrideSourceIp) {
    dum->addIncomingFeature(
        std::make_shared<SipEventIgnoreFailureResponseIncomingFeature>(*dum, *this));
    EventEngine::addHandlers(dum, overrideSourceIp);
}

bool SipEventPublicationManagerImpl::ignoresFailure(const resip::SipMessage& response) const {
    const int code = response.header(resip::h_StatusLine).statusCode();
    if (code < 300 || code == 412 || code == 423 || !mDum) return false;  // the two mend themselves
    const auto entry = mSent.find(mDum->findAppDialogSet(resip::DialogSetId(response)));
    const auto record = entry == mSent.end() ? mRecords.end() : mRecords.find(entry->second);
    return record != mRecords.end() && record->second.settings.ignoreFailureResponses;
}

/// The dialog layer renews what is published by itself. It need not wait for that when we are
/// elsewhere, or when the server is back.
void SipEventPublicationManagerImpl::onRegistrationSuccess(
    const SipAccount::SipRegistrationSuccessEvent& event) {
    LOG_AT(Debug, LogSubsystem::SIP_EVENT,
           "SipEventPublicationManagerImpl::onRegistrationSuccess(): publication list size: "
               << mRecords.size() << " server: " << event.server
               << " localContact: " << event.localContact.uri().text()
               << " overrideSourceIpForNAT64: " << event.overrideSourceIp
               << " continuity: " << event.continuity);
    const bool isUnbroken = event.continuity == SipAccount::Continuity::Unbroken;
    for (auto& [handle, publication] : mRecords) {
        publication.isOvertaken = !isUnbroken;  // what is on its way may never get there
        if (!publication.publication.isValid()) continue;
        if (std::exchange(publication.isRetrying, false) || !isUnbroken) {
            LOG_AT(Debug, LogSubsystem::SIP_EVENT,
                   "SipEventPublicationManagerImpl::onRegistrationSuccess(): recreate publication "
                   "handle: "
                       << handle << " as the contact header may have to be updated "
                       << event.localContact.uri().text());
            publication.publication->refresh();
        }
    }
}

void SipEventPublicationManagerImpl::onDumBeingDestroyed() {
    LOG_AT(Info, LogSubsystem::SIP_EVENT, "SipEventPublicationManagerImpl::onDumBeingDestroyed()");
    FeatureEngine::onDumBeingDestroyed();
    mSent.clear();
    for (const auto& [handle, publication] : std::exchange(mRecords, {})) {
        // One that is ending already may finish that.
        if (publication.publication.isValid() && !publication.isEnding) {
            const resip::Data& tag = publication.publication->tag();
            if (!tag.empty()) mLeftBehind.emplace(keyOf(publication), tag);
            publication.publication->end(true);
        }
        tellOf(publication, "SipEventPublicationHandler::onPublicationFailure",
               &SipEventPublicationHandler::onPublicationFailure,
               PublicationFailureEvent{PublicationFailureReason_Unknown});
    }
}

// ---- What the server answers

void SipEventPublicationManagerImpl::onSuccess(resip::ClientPublicationHandle client,
                                               const resip::SipMessage&) {
    Publication* publication = of(client);
    if (!publication) return;
    publication->publication = client;
    publication->isRetrying = publication->isOvertaken = false;
    publication->pauses = {};
    const auto waiting = std::move(publication->waiting);
    tellOf(*publication, "SipEventPublicationHandler::onPublicationSuccess",
           &SipEventPublicationHandler::onPublicationSuccess, PublicationSuccessEvent());
    if (waiting) client->update(*waiting);
}

void SipEventPublicationManagerImpl::onRemove(resip::ClientPublicationHandle client,
                                              const resip::SipMessage&) {
    const Publication* const publication = of(client);
    if (!publication) return;
    const auto handle = publication->handle;
    tellOf(*publication, "SipEventPublicationHandler::onPublicationRemove",
           &SipEventPublicationHandler::onPublicationRemove, PublicationRemoveEvent());
    forget(handle);
}

void SipEventPublicationManagerImpl::onFailure(resip::ClientPublicationHandle client,
                                               const resip::SipMessage& response) {
    const Publication* const publication = of(client);
    if (!publication) return;
    const auto handle = publication->handle;
    tellOf(*publication, "SipEventPublicationHandler::onPublicationFailure",
           &SipEventPublicationHandler::onPublicationFailure,
           PublicationFailureEvent{reasonOf(response)});
    forget(handle);
}

int SipEventPublicationManagerImpl::onRequestRetry(resip::ClientPublicationHandle client, int,
                                                   const resip::SipMessage& response) {
    if (Publication* const publication = of(client)) {
        publication->publication = client;
        publication->isRetrying = true;
        // News need not wait.
        if (const auto waiting = std::move(publication->waiting)) client->update(*waiting);
        if (std::exchange(publication->isOvertaken, false)) return 1;
        if (!response.isFromWire()) {
            return static_cast<int>(publication->pauses.next(kMostRetrySeconds));
        }
    }
    return kMostRetrySeconds;
}

}  // namespace SipEvent
}  // namespace Orvane
