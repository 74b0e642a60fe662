/*
 * Recognizes a NOTIFY that carries the states of a list of resources and turns it into one event
 * for the application. The list part names the resources and their instances; takeList copies
 * these and notes by Content-ID where each state belongs. takeState then goes over the body parts
 * and fills the instances in. The list has to be taken first, since the map it yields points into
 * the event.
 */
#include "ResourceList.h"

#include <map>

#include "RLMIContents.h"
#include "base/Log.h"
#include "base/LogSubsystem.h"
#include "sip/message/MultipartContents.h"
#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipEvent {
namespace {

using resip::Contents;

/// The instances whose states stand in the other parts, by Content-ID: an `id` is unique only
/// within one resource.
using ByContentId = std::map<std::string, ResourceListInstance*>;

ByContentId takeList(const RLMIContents& list, IncomingResourceListEvent& event) {
    event.uri = list.getUri().getAOR(false).c_str();
    event.version = list.getVersion();
    event.fullState = !list.isPartialState();
    // Reserved in full, here and for the instances below, because the map keeps pointers to
    // elements: a vector that grew later would move them and leave the pointers dangling.
    event.resources.reserve(list.getResources().size());
    ByContentId instances;
    for (const RLMIContents::Resource& resource : list.getResources()) {
        event.resources.push_back({});
        ResourceListItem& item = event.resources.back();
        item.uri = resource.uri.getAOR(false).c_str();
        for (const auto& [language, name] : resource.names) item.names.push_back(name);
        item.instances.reserve(resource.instances.size());
        for (const RLMIContents::Resource::Instance& instance : resource.instances) {
            item.instances.push_back(
                {instance.id, RLMIContents::toSipSubscriptionState(instance.state), {}, {}, {}});
            // An instance without a Content-ID has no part to wait for and keeps empty content.
            if (!instance.cid.empty()) {
                instances[std::string(instance.cid)] = &item.instances.back();
            }
        }
    }
    return instances;
}

void takeState(const Contents& part, const ByContentId& instances) {
    std::string_view id = part.contentId;
    if (id.size() < 2) return;
    // Strips the angle brackets, which the list leaves out: "<abc>" becomes "abc". The size test
    // above keeps the subtraction from wrapping around.
    id = id.substr(1, id.size() - 2);
    const auto instance = instances.find(std::string(id));
    // Parts that no instance refers to are passed over, for example the list itself.
    if (instance == instances.end()) return;
    instance->second->mimeType = part.getType().type();
    instance->second->mimeSubType = part.getType().subtype();
    instance->second->content = part.bodyData();
}

}  // namespace

bool isResourceList(const resip::SipMessage& notify) {
    return !notify.rawBody().empty() && notify.isWellFormed(resip::h_ContentType) &&
           notify.header(resip::h_ContentType) == resip::Mime("multipart", "related");
}

bool readResourceList(const resip::SipMessage& notify, IncomingResourceListEvent& event) {
    try {
        const auto* const body =
            dynamic_cast<const resip::MultipartRelatedContents*>(notify.getContents());
        // The Content-Type alone is no proof, so the parsed body must be a multipart/related too.
        if (!body) return false;
        ByContentId instances;
        for (const auto& part : body->parts()) {
            const auto* const list = dynamic_cast<const RLMIContents*>(part.get());
            if (!list) continue;
            instances = takeList(*list, event);
            // The first list counts; further ones are not taken as lists.
            break;
        }
        for (const auto& part : body->parts()) takeState(*part, instances);
        return true;
    } catch (const resip::ParseException& error) {
        // The contents are parsed at first access, so errors of the list and its parts come up
        // inside this block.
        LOG_AT(Warning, LogSubsystem::SIP_EVENT, "a list of resources is broken: " << error);
        return false;
    }
}

}  // namespace SipEvent
}  // namespace Orvane
