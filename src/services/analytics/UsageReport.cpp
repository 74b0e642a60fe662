/*
 * Turns a usage report into XML text. toXml hands the whole record to a Writer, which walks the
 * field descriptions, goes down into nested records and lists, and appends to one string. Each
 * record is walked twice, because its attributes have to stand in the opening tag before a child
 * is written.
 */
#include "UsageReport.h"

#include "base/Xml.h"

namespace Orvane {
namespace Analytics {
namespace {

std::string textOf(bool value) {
    return value ? "true" : "false";
}
// A bool takes the plain overload above, which wins over a template, so it becomes "true" and not
// "1".
template <typename Number>
requires std::is_integral_v<Number> std::string textOf(Number value) {
    return std::to_string(value);
}
std::string textOf(const std::string& value) {
    return value;
}
std::string textOf(const orv::string& value) {
    return std::string(value);
}

template <typename T>
constexpr bool kIsList = false;
template <typename T>
constexpr bool kIsList<std::vector<T>> = true;
template <typename T>
constexpr bool kIsOptional = false;
template <typename T>
constexpr bool kIsOptional<std::optional<T>> = true;

/// Writes one element, its attributes first.
class Writer {
public:
    explicit Writer(std::string& out) : mOut(out) {}

    template <DescribedRecord T>
    void element(const std::string& name, const T& record) {
        mOut += "<" + name;
        forEachField(record, [&](const char* field, const auto& value, unsigned traits) {
            if (traits & kAttribute) attribute(field, value);
        });
        mOut += ">";
        forEachField(record, [&](const char* field, const auto& value, unsigned traits) {
            if (traits & kAttribute) return;
            if (traits & kLongText) {
                longText(field, value);
            } else {
                child(field, value);
            }
        });
        mOut += "</" + name + ">";
    }

private:
    template <typename T>
    void child(const std::string& name, const T& value) {
        if constexpr (kIsOptional<T>) {
            // An optional that is set counts even if it holds 0 or false; an unset one leaves no
            // element.
            if (value) child(name, *value);
        } else if constexpr (kIsList<T>) {
            // Two items under "account" give two account elements inside one account_list.
            if (value.empty()) return;
            mOut += "<" + name + "_list>";
            for (const auto& item : value) element(name, item);
            mOut += "</" + name + "_list>";
        } else if constexpr (DescribedRecord<T>) {
            element(name, value);
        } else if (const std::string text = textOf(value); !text.empty()) {
            mOut += "<data name=\"" + name + "\" value=\"" + escapeXml(text) + "\"/>";
        }
    }

    template <typename T>
    void attribute(const char* name, const T& value) {
        // The visitor in `element` is compiled for fields of other types too, so this has to
        // compile for them, but it writes nothing. An attribute must therefore be a std::string.
        if constexpr (std::is_same_v<T, std::string>) {
            if (!value.empty()) mOut += std::string(" ") + name + "=\"" + escapeXml(value) + "\"";
        }
    }

    template <typename T>
    void longText(const std::string& name, const T& value) {
        if constexpr (std::is_same_v<T, std::string>) {
            if (!value.empty()) mOut += "<" + name + ">" + cdataXml(value) + "</" + name + ">";
        }
    }

    std::string& mOut;
};

}  // namespace

std::string toXml(const UsageReport& report) {
    std::string text = "<?xml version=\"1.0\"?>\n";
    Writer(text).element("orv_usage_report", report);
    return text + "\n";
}

}  // namespace Analytics
}  // namespace Orvane
