#include "CpimMessage.h"

#include <algorithm>
#include <array>

#include "CpmHelper.h"
#include "base/Xml.h"

namespace Orvane::CPM {
namespace {

constexpr std::array<const char*, 3> kDispositions{"positive-delivery", "negative-delivery",
                                                   "display"};
constexpr std::array<const char*, 4> kDeliveries{"delivered", "failed", "forbidden", "error"};
constexpr std::array<const char*, 3> kDisplays{"displayed", "forbidden", "error"};
constexpr std::array<std::pair<const char*, const char*>, 5> kMimeTypes{
    {{"text", "plain"}, {"text", "xml"}, {"text", "html"}, {"image", "jpeg"}, {"image", "png"}}};

/// Reads lines up to the empty one, and takes both out of `rest`.
CpimMessage::Headers readHeaders(std::string_view& rest) {
    CpimMessage::Headers headers;
    while (!rest.empty()) {
        const auto end = rest.find("\r\n");
        const std::string_view line = rest.substr(0, end);
        rest = end == rest.npos ? std::string_view() : rest.substr(end + 2);
        if (line.empty()) break;
        const auto colon = line.find(':');
        std::string_view value = colon == line.npos ? std::string_view() : line.substr(colon + 1);
        while (value.starts_with(' ')) value.remove_prefix(1);
        headers.emplace_back(line.substr(0, colon), value);
    }
    return headers;
}

bool sameName(std::string_view a, std::string_view b) {
    return resip::Data(a).equalsNoCase(resip::Data(b));
}

/// The place of `text` in the list counts from 1; the last one stands for what is not there.
template <std::size_t count>
int statusOf(std::string_view text, const std::array<const char*, count>& names) {
    const auto entry = std::find(names.begin(), names.end(), text);
    return static_cast<int>(std::min<std::size_t>(entry - names.begin(), count - 1)) + 1;
}

}  // namespace

bool CpimMessage::isWrapped(std::string_view text) {
    constexpr std::string_view kLineBreak = "\r\n", kEnd = "\r\n\r\n";
    for (int block = 0; block < 2; ++block) {  // the message's headers, then its content's
        if (text.starts_with(kLineBreak)) {
            text.remove_prefix(kLineBreak.size());
            continue;
        }
        const auto end = text.find(kEnd);
        if (end == text.npos || text.find(':') > text.find(kLineBreak)) return false;
        text.remove_prefix(end + kEnd.size());
    }
    return true;
}

CpimMessage CpimMessage::parse(std::string_view text) {
    CpimMessage message;
    message.headers = readHeaders(text);
    message.contentHeaders = readHeaders(text);
    message.body = text;
    return message;
}

std::string CpimMessage::encode() const {
    std::string text;
    for (const Headers* block : {&headers, &contentHeaders}) {
        for (const auto& [name, value] : *block) text += name + ": " + value + "\r\n";
        text += "\r\n";
    }
    return text.append(std::string_view(body));
}

std::string CpimMessage::find(const Headers& headers, std::string_view name) {
    const auto entry = std::find_if(headers.begin(), headers.end(),
                                    [&](const auto& one) { return sameName(one.first, name); });
    return entry == headers.end() ? "" : entry->second;
}

resip::Mime CpimMessage::contentType() const try {
    const std::string whole = contentHeader("Content-Type");
    const std::string_view type = std::string_view(whole).substr(0, whole.find(';'));
    const auto slash = type.find('/');
    if (slash == type.npos) return resip::Mime("text", "plain");
    const auto end = type.find_last_not_of(' ');
    return resip::Mime(type.substr(0, slash), type.substr(slash + 1, end - slash));
} catch (const resip::ParseException&) {
    return resip::Mime("text", "plain");
}

std::string dispositionText(const std::vector<DispositionNotificationType>& types) {
    std::string text;
    for (const int type : types) {
        if (type < 1 || type > static_cast<int>(kDispositions.size())) continue;
        text += (text.empty() ? "" : ", ") +
                std::string(kDispositions[static_cast<std::size_t>(type) - 1]);
    }
    return text;
}

std::vector<DispositionNotificationType> parseDisposition(std::string_view text) {
    std::vector<DispositionNotificationType> types;
    for (std::size_t i = 0; i < kDispositions.size(); ++i) {
        if (text.find(kDispositions[i]) == text.npos) continue;
        types.push_back(static_cast<DispositionNotificationType>(i + 1));
    }
    return types;
}

MimeType mimeTypeOf(const resip::Mime& type) {
    for (std::size_t i = 0; i < kMimeTypes.size(); ++i) {
        if (type == resip::Mime(kMimeTypes[i].first, kMimeTypes[i].second))
            return static_cast<MimeType>(i + 1);
    }
    return MimeType_TextPlain;
}

resip::Mime mimeOf(MimeType type) {
    const auto index = static_cast<std::size_t>(std::clamp<int>(type, 1, kMimeTypes.size()) - 1);
    return resip::Mime(kMimeTypes[index].first, kMimeTypes[index].second);
}

ImdnDocument ImdnDocument::parse(std::string_view text) {
    const XmlDocument xml = CpmHelper::parseNotice(text);
    const XmlElement root = xml.root();
    ImdnDocument document;
    document.messageId = root.child("message-id").text();
    document.dateTime = root.child("datetime").text();
    document.recipientUri = root.child("recipient-uri").text();
    if (const XmlElement delivery = root.child("delivery-notification")) {
        document.kind = Kind::Delivery;
        document.status = statusOf(delivery.child("status").child().name(), kDeliveries);
    } else if (const XmlElement display = root.child("display-notification")) {
        document.kind = Kind::Display;
        document.status = statusOf(display.child("status").child().name(), kDisplays);
    }
    return document;
}

std::string ImdnDocument::encode() const {
    XmlDocument xml = XmlDocument::withRoot("imdn");
    XmlElement root = xml.root();
    root.setAttribute("xmlns", "urn:ietf:params:xml:ns:imdn");
    root.add("message-id", messageId);
    root.add("datetime", dateTime);
    root.add("recipient-uri", recipientUri);
    root.add("original-recipient-uri", recipientUri);
    const auto index = static_cast<std::size_t>(std::max(status, 1) - 1);
    if (kind == Kind::Delivery) {
        root.add("delivery-notification")
            .add("status")
            .add(kDeliveries.at(std::min(index, kDeliveries.size() - 1)));
    } else if (kind == Kind::Display) {
        root.add("display-notification")
            .add("status")
            .add(kDisplays.at(std::min(index, kDisplays.size() - 1)));
    }
    return xml.toText();
}

}  // namespace Orvane::CPM
