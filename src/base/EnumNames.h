#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <type_traits>
#include <utility>

namespace Orvane {

/// One value of an enumeration, and its name with all that it lies in.
template <typename E>
struct Enumerator {
    E value;
    std::string_view name;  ///< "Orvane::SipAccount::IpVersion_V4", with a zero byte behind it

    /// "IpVersion_V4"
    constexpr std::string_view shortName() const { return name.substr(name.rfind(':') + 1); }
};

/// The values of an enumeration from -1 to 2200, in order, with the names that the compiler knows.
///
///     for (const auto& version : EnumNames<IpVersion>::kAll) std::cout << version.shortName();
///
/// It is made while the library is built; a program holds the names and nothing else.
template <typename E>
class EnumNames {
    static constexpr int kFirst = -1, kCount = 2202;

    template <E... values>
    static consteval std::string_view listed() {
        return {__PRETTY_FUNCTION__, sizeof __PRETTY_FUNCTION__ - 1};  // counting takes long
    }
    template <int... offsets>
    static consteval std::string_view listAll(std::integer_sequence<int, offsets...>) {
        return listed<static_cast<E>(kFirst + offsets)...>();
    }

    static constexpr std::size_t digits(std::int64_t value) {
        std::size_t count = value < 0 ? 2 : 1;
        for (; value >= 10; value /= 10) ++count;
        return count;
    }

    /// Calls `take(value, name)` for each value that has one. All others read "(Type)123".
    template <typename Take>
    static constexpr void forEach(Take take) {
        constexpr std::string_view text = listAll(std::make_integer_sequence<int, kCount>());
        std::size_t at = text.find('{') + 1;
        std::size_t cast = 0;  // the length of "(Type)"
        for (int value = kFirst; value < kFirst + kCount; ++value) {
            std::size_t end = at;
            if (text[at] == '(') {
                if (cast == 0) cast = text.find(')', at) + 1 - at;
                end += cast + digits(static_cast<std::underlying_type_t<E>>(value));
            } else {
                while (text[end] != ',' && text[end] != '}') ++end;
                take(value, text.substr(at, end - at));
            }
            at = end + 2;
        }
    }

    struct Size {
        std::size_t names = 0, characters = 0;
    };
    static constexpr Size size() {
        Size size;
        forEach([&](int, std::string_view name) {
            ++size.names;
            size.characters += name.size() + 1;
        });
        return size;
    }
    static constexpr Size kSize = size();

    static constexpr auto kCharacters = [] {
        std::array<char, kSize.characters> characters{};  // a zero byte behind each name
        std::size_t at = 0;
        forEach([&](int, std::string_view name) {
            for (const char c : name) characters[at++] = c;
            ++at;
        });
        return characters;
    }();

public:
    static constexpr auto kAll = [] {
        std::array<Enumerator<E>, kSize.names> all{};
        std::size_t index = 0, at = 0;
        forEach([&](int value, std::string_view name) {
            all[index++] = {static_cast<E>(value), {kCharacters.data() + at, name.size()}};
            at += name.size() + 1;
        });
        return all;
    }();

    /// "IpVersion_V4". Null for a value without a name.
    static constexpr const char* nameOf(E value) {
        for (const auto& known : kAll) {
            if (known.value == value) return known.shortName().data();
        }
        return nullptr;
    }
};

}  // namespace Orvane
