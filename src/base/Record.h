#pragma once

#include <algorithm>
#include <cstring>
#include <string_view>
#include <type_traits>

namespace Orvane {

/// What sets a field apart from others.
enum FieldTraits : unsigned {
    kPlain = 0,
    kSecret = 1,        ///< no log shows it
    kNeedsRestart = 2,  ///< an account that is enabled begins anew when it changes
    kOptional = 4,      ///< JSON leaves it out when it is "", 0, false or an empty list
};

/// The fields of a record, described once. The log (RecordLog.h), JSON (json/ReadMember.h and
/// WriteMember.h), comparison and copies follow from it. Stands in the namespace of the type, and
/// is included wherever one of these is used:
///
///     RECORD(Login) {
///         FIELDS(name, domain);
///         FIELD(password, kSecret);
///     }
///
/// A field whose name is another in JSON: visit("user_name", &Record::name). A record named "" has
/// its members among the outer one's.
#define RECORD(Type)                                  \
    template <typename Visit, typename Record = Type> \
    constexpr void describe(const Type*, Visit&& visit)
#define FIELD(name, ...) visit(#name, &Record::name __VA_OPT__(, ) __VA_ARGS__)
#define FIELDS(...) ORVANE_EXPAND(ORVANE_EACH(__VA_ARGS__))

#define ORVANE_EACH(name, ...) \
    FIELD(name);               \
    __VA_OPT__(ORVANE_AGAIN ORVANE_PARENTHESES(__VA_ARGS__))
#define ORVANE_AGAIN() ORVANE_EACH
#define ORVANE_PARENTHESES ()
#define ORVANE_EXPAND(...) ORVANE_EXPAND2(ORVANE_EXPAND2(ORVANE_EXPAND2(__VA_ARGS__)))
#define ORVANE_EXPAND2(...) ORVANE_EXPAND1(ORVANE_EXPAND1(ORVANE_EXPAND1(__VA_ARGS__)))
#define ORVANE_EXPAND1(...) ORVANE_EXPAND0(ORVANE_EXPAND0(ORVANE_EXPAND0(__VA_ARGS__)))
#define ORVANE_EXPAND0(...) __VA_ARGS__

struct AnyVisit {
    template <typename Member>
    void operator()(const char*, Member, unsigned = kPlain) const {}
};
template <typename T>
concept DescribedRecord = requires {
    describe(static_cast<const T*>(nullptr), AnyVisit{});
};

/// Becomes whatever a member is.
struct AnyMember {
    template <typename T>
    operator T() const;
};
template <typename T, typename... Members>
consteval std::size_t countMembers() {
    if constexpr (requires { T{Members()..., AnyMember()}; }) {
        return countMembers<T, Members..., AnyMember>();
    } else {
        return sizeof...(Members);
    }
}
/// Whether the description leaves out no member of the struct.
template <DescribedRecord T>
consteval bool isWhole() {
    std::size_t fields = 0;
    describe(static_cast<const T*>(nullptr),
             [&](const char*, auto, unsigned = kPlain) { ++fields; });
    return fields == countMembers<T>();
}

/// Calls `visit(name, value, traits)` for each field.
template <DescribedRecord T, typename Visit>
void forEachField(T& record, Visit visit) {
    describe(static_cast<const std::remove_const_t<T>*>(nullptr),
             [&](const char* name, auto member, unsigned traits = kPlain) {
                 visit(name, record.*member, traits);
             });
}

template <typename T>
bool isSame(const T& a, const T& b);

/// Whether the fields with one of these traits are alike.
template <DescribedRecord T>
bool isSameIn(unsigned traits, const T& a, const T& b) {
    static_assert(isWhole<T>(), "a member has no FIELD: its changes would have no effect");
    bool same = true;
    describe(static_cast<const T*>(nullptr),
             [&](const char*, auto member, unsigned fieldTraits = kPlain) {
                 if (fieldTraits & traits) same = same && isSame(a.*member, b.*member);
             });
    return same;
}

/// Compares records field by field, lists element by element.
template <typename T>
bool isSame(const T& a, const T& b) {
    if constexpr (DescribedRecord<T>) {
        bool same = true;
        describe(static_cast<const T*>(nullptr), [&](const char*, auto member, unsigned = kPlain) {
            same = same && isSame(a.*member, b.*member);
        });
        return same;
    } else if constexpr (requires { a == b; }) {
        return a == b;
    } else {
        return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                          [](const auto& one, const auto& other) { return isSame(one, other); });
    }
}

/// Copies each field to the one of the same name and type, where there is one.
template <DescribedRecord From, DescribedRecord To>
void copyFields(const From& from, To& to) {
    forEachField(from, [&](std::string_view name, const auto& source, unsigned) {
        forEachField(to, [&](std::string_view itsName, auto& target, unsigned) {
            if constexpr (std::is_same_v<std::remove_cvref_t<decltype(source)>,
                                         std::remove_reference_t<decltype(target)>>) {
                if (name == itsName) target = source;
            }
        });
    });
}

}  // namespace Orvane
