#include "DiscoInfo.h"

#include <algorithm>

namespace Orvane::Xmpp {

DiscoInfo DiscoInfo::read(const Element& answer) {
    DiscoInfo info;
    if (answer.attribute("type") != "result") return info;
    for (const Element& one : answer.child("query", kDiscoInfo).children()) {
        if (one.is("identity")) {
            info.identities.push_back(
                {one.attribute("category"), one.attribute("type"), one.attribute("name")});
        } else if (one.is("feature")) {
            info.features.insert(one.attribute("var"));
        } else if (one.is("x", "jabber:x:data")) {
            info.forms.push_back(one);
        }
    }
    return info;
}

bool DiscoInfo::is(std::string_view category, std::string_view type) const {
    return std::any_of(identities.begin(), identities.end(), [&](const Identity& identity) {
        return identity.category == category && identity.type == type;
    });
}

OwnDiscoInfo::OwnDiscoInfo(Stream& stream, DiscoInfo::Identity identity, Software software)
    : mStream(stream), mIdentity(std::move(identity)), mSoftware(std::move(software)) {
    const auto serve = [this](const char* name, const std::string& ns, Stream::Taker taker) {
        mServed.push_back(mStream.serve(name, ns, std::move(taker)));
        mServed.push_back(addFeature(ns));
    };
    serve("query", kDiscoInfo, [this](const Element& iq) { return answerInfo(iq); });
    serve("query", kDiscoItems, [this](const Element& iq) {
        if (iq.attribute("type") != "get") return false;
        mStream.send(answerTo(iq).add(Element("query", kDiscoItems)));
        return true;
    });
    serve("query", "jabber:iq:version", [this](const Element& iq) {
        if (iq.attribute("type") != "get") return false;
        Element query("query", "jabber:iq:version");
        query.add(Element("name").setText(mSoftware.name));
        query.add(Element("version").setText(mSoftware.version));
        if (!mSoftware.os.empty()) query.add(Element("os").setText(mSoftware.os));
        mStream.send(answerTo(iq).add(std::move(query)));
        return true;
    });
    serve("ping", "urn:xmpp:ping", [this](const Element& iq) {
        if (iq.attribute("type") != "get") return false;
        mStream.send(answerTo(iq));
        return true;
    });
}

Subscription OwnDiscoInfo::addFeature(std::string feature) {
    auto subscription = std::make_shared<std::string>(std::move(feature));
    mFeatures.push_back(subscription);
    return subscription;
}

bool OwnDiscoInfo::answerInfo(const Element& iq) {
    if (iq.attribute("type") != "get") return false;
    Element query("query", kDiscoInfo);
    query.set("node", keptId(iq.child("query").attribute("node")));
    query.add(Element("identity")
                  .set("category", mIdentity.category)
                  .set("type", mIdentity.type)
                  .set("name", mIdentity.name));
    std::erase_if(mFeatures, [](const auto& feature) { return feature.expired(); });
    std::set<std::string> features;
    for (const auto& feature : mFeatures) features.insert(*feature.lock());
    for (const std::string& feature : features) query.add(Element("feature").set("var", feature));
    mStream.send(answerTo(iq).add(std::move(query)));
    return true;
}

}  // namespace Orvane::Xmpp
