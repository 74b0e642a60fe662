#include "SipEventPublicationManagerInterface.h"

#include "SipEventPublicationManagerImpl.h"

namespace Orvane {
namespace SipEvent {

using Engine = SipEventPublicationManagerImpl;
using Publication = SipEventPublicationCreationInfo;

SipEventPublicationManager* SipEventPublicationManager::getInterface(Phone* phone) {
    return SipEventPublicationManagerInterface::get(phone,
                                                    SipEventPublicationManagerInterface::kName);
}

SipEventPublicationManagerInterface::SipEventPublicationManagerInterface(
    PhoneInterface* phone, SipAccount::SipAccountInterface* accounts)
    : EventModule(phone, accounts, "SipEventPublicationManager",
                  "SipEventPublicationManager::setHandler") {}

void SipEventPublicationManagerInterface::setHandlerInternal(SipEventPublicationHandler* observer,
                                                             SipAccountHandle account,
                                                             const std::string& package) {
    observe(observer, account, package);
}

SipAccountHandle SipEventPublicationManagerInterface::accountOf(unsigned int publication) const {
    return ownerOf(publication);
}

void SipEventPublicationManagerInterface::addTargetImpl(SipEventPublicationHandle publication,
                                                        const orv::string& targetAddress) {
    doFor(publication,
          [&](Engine& engine, Publication& record) { engine.addTarget(record, targetAddress); });
}

void SipEventPublicationManagerInterface::publishImpl(SipEventPublicationHandle publication,
                                                      const SipEventState& state) {
    doFor(publication, [&](Engine& engine, Publication& record) { engine.publish(record, state); });
}

int SipEventPublicationManagerInterface::setHandler(SipAccountHandle account,
                                                    const orv::string& eventPackage,
                                                    SipEventPublicationHandler* handler) {
    return setHandlerFor(account, eventPackage, handler);
}

SipEventPublicationHandle SipEventPublicationManagerInterface::createPublication(
    SipAccountHandle account, const SipEventPublicationSettings& settings) {
    const SipEventPublicationHandle publication = nextHandle();
    post([=, this] {
        LOG_AT(Debug, LogSubsystem::SIP_EVENT,
               "SipEventPublicationManagerInterface::createPublicationImpl(): account handle: "
                   << account << " publication handle: " << publication);
        if (auto* const engine = engineToCreate(
                account, "SipEventPublicationManagerInterface::createPublicationImpl", "")) {
            engine->create(publication, settings);
        }
    });
    return publication;
}

int SipEventPublicationManagerInterface::addTarget(SipEventPublicationHandle publication,
                                                   const orv::string& targetAddress) {
    return post([=, this] { addTargetImpl(publication, targetAddress); });
}

int SipEventPublicationManagerInterface::publish(SipEventPublicationHandle publication,
                                                 const SipEventState& state) {
    return post([=, this] { publishImpl(publication, state); });
}

int SipEventPublicationManagerInterface::end(SipEventPublicationHandle publication) {
    return postFor(publication, [](Engine& engine, Publication& record) { engine.end(record); });
}

int SipEventPublicationManagerInterface::refresh(SipEventPublicationHandle publication) {
    return post([=, this] {
        if (!engineWith(publication)) {
            LOG_AT(Debug, LogSubsystem::SIP_EVENT,
                   "Invalid publication handle for SipEventPublicationManager::refresh");
        }
        doFor(publication, [](Engine&, Publication& record) {
            if (record.publication.isValid()) record.publication->refresh();
        });
    });
}

}  // namespace SipEvent
}  // namespace Orvane
