#include <orvane/Json.h>

#include <cstdio>
#include <limits>
#include <nlohmann/json.hpp>

#include "json/Parse.h"

using nlohmann::json;

struct orv_json::impl {
    json value;

    explicit impl(json initial = {}) : value(std::move(initial)) {}

    static json parse(const orv::string& text) {
        return json::parse(Orvane::Json::withinNestingLimit(text.c_str()));
    }

    static json& member(const value_proxy& proxy) {
        return proxy.m_owner->m_value->value[std::string(proxy.m_key.c_str())];
    }

    static value_proxy& store(value_proxy& proxy, json value) {
        member(proxy) = std::move(value);
        return proxy;
    }

    /// Outside its range a fraction gives the nearest limit.
    template <class Integer>
    static Integer truncated(double number) {
        using Limits = std::numeric_limits<Integer>;
        if (number != number) return 0;
        if (number >= std::ldexp(1.0, Limits::digits)) return Limits::max();
        if (number <= static_cast<double>(Limits::min())) return Limits::min();
        return static_cast<Integer>(number);
    }

    template <class Integer>
    static Integer integer(const value_proxy& proxy) {
        const json& value = member(proxy);
        if (value.is_null()) return 0;
        if (value.is_number_float()) return truncated<Integer>(value.get<double>());
        return value.get<Integer>();
    }

    template <class T>
    static T valueOrDefault(const value_proxy& proxy) {
        const json& value = member(proxy);
        return value.is_null() ? T() : value.get<T>();
    }
};

orv_json::orv_json() : m_value(std::make_unique<impl>()) {}
orv_json::orv_json(const orv::string& text) : orv_json(text.c_str()) {}
orv_json::orv_json(const char* text) : m_value(std::make_unique<impl>(text)) {}
orv_json::orv_json(int number) : m_value(std::make_unique<impl>(number)) {}
orv_json::orv_json(unsigned int number) : m_value(std::make_unique<impl>(number)) {}
orv_json::orv_json(long number) : m_value(std::make_unique<impl>(number)) {}
orv_json::orv_json(unsigned long number) : m_value(std::make_unique<impl>(number)) {}
orv_json::orv_json(long long number) : m_value(std::make_unique<impl>(number)) {}
orv_json::orv_json(unsigned long long number) : m_value(std::make_unique<impl>(number)) {}
orv_json::orv_json(float number) : m_value(std::make_unique<impl>(number)) {}
orv_json::orv_json(double number) : m_value(std::make_unique<impl>(number)) {}
orv_json::orv_json(bool boolean) : m_value(std::make_unique<impl>(boolean)) {}

orv_json::orv_json(const orv_json& other) : m_value(std::make_unique<impl>(*other.m_value)) {}
orv_json::orv_json(orv_json&& other) noexcept = default;
orv_json& orv_json::operator=(const orv_json& other) {
    if (this != &other) m_value = std::make_unique<impl>(*other.m_value);
    return *this;
}
orv_json& orv_json::operator=(orv_json&& other) noexcept = default;
orv_json::~orv_json() = default;

orv_json orv_json::parse(const orv::string& text) {
    orv_json result;
    result.m_value->value = impl::parse(text);
    return result;
}

orv::string orv_json::dump(int indent) const {
    return m_value->value.dump(indent);
}

orv_json::value_proxy orv_json::operator[](const orv::string& key) {
    return {this, key};
}
orv_json::value_proxy orv_json::operator[](const char* key) {
    return {this, key};
}
orv_json::value_proxy orv_json::at(const orv::string& key) {
    return {this, key};
}
orv_json::value_proxy orv_json::at(const char* key) {
    return {this, key};
}

bool orv_json::has_field(const orv::string& key) const {
    return has_field(key.c_str());
}
bool orv_json::has_field(const char* key) const {
    return m_value->value.contains(key);
}

orv_json orv_json::create_array() {
    orv_json result;
    result.make_array();
    return result;
}

void orv_json::make_array() {
    m_value->value = json::array();
}

bool orv_json::is_array_type() const {
    return m_value->value.is_array();
}

unsigned int orv_json::get_array_size() const {
    return is_array_type() ? static_cast<unsigned int>(m_value->value.size()) : 0;
}

orv::string orv_json::get_array_element(unsigned int index) const {
    return index < get_array_size() ? m_value->value[index].dump() : "null";
}

void orv_json::append_element(const orv::string& json) {
    if (!is_array_type()) make_array();
    m_value->value.push_back(impl::parse(json));
}

orv_json::value_proxy::value_proxy(orv_json* owner, const orv::string& key)
    : m_owner(owner), m_key(key) {}
orv_json::value_proxy::value_proxy(const value_proxy& other) = default;

orv_json::value_proxy& orv_json::value_proxy::operator=(const value_proxy& other) {
    if (this == &other) return *this;
    return impl::store(*this, impl::member(other));
}
orv_json::value_proxy& orv_json::value_proxy::operator=(const orv_json& value) {
    return impl::store(*this, value.m_value->value);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(const orv::string& text) {
    return impl::store(*this, text.c_str());
}
orv_json::value_proxy& orv_json::value_proxy::operator=(const char* text) {
    return impl::store(*this, text);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(int number) {
    return impl::store(*this, number);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(unsigned int number) {
    return impl::store(*this, number);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(long number) {
    return impl::store(*this, number);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(unsigned long number) {
    return impl::store(*this, number);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(long long number) {
    return impl::store(*this, number);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(unsigned long long number) {
    return impl::store(*this, number);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(float number) {
    return impl::store(*this, number);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(double number) {
    return impl::store(*this, number);
}
orv_json::value_proxy& orv_json::value_proxy::operator=(bool boolean) {
    return impl::store(*this, boolean);
}
void orv_json::value_proxy::set_enum_value(int number) {
    *this = number;
}

orv_json::value_proxy::operator orv::string() const {
    return impl::valueOrDefault<std::string>(*this).c_str();
}
orv_json::value_proxy::operator int() const {
    return impl::integer<int>(*this);
}
orv_json::value_proxy::operator unsigned int() const {
    return impl::integer<unsigned int>(*this);
}

// `long` takes a boolean and `long long` refuses it. For the JSON library it is the other way
// round: it refuses a boolean for its own integer types alone, which are `long` here.
static_assert(std::is_same_v<json::number_integer_t, long>);
orv_json::value_proxy::operator long() const {
    return impl::integer<long long>(*this);
}
orv_json::value_proxy::operator unsigned long() const {
    return impl::integer<unsigned long long>(*this);
}
orv_json::value_proxy::operator long long() const {
    return impl::integer<long>(*this);
}
orv_json::value_proxy::operator unsigned long long() const {
    return impl::integer<unsigned long>(*this);
}

orv_json::value_proxy::operator float() const {
    return impl::valueOrDefault<float>(*this);
}
orv_json::value_proxy::operator double() const {
    return impl::valueOrDefault<double>(*this);
}
orv_json::value_proxy::operator bool() const {
    return impl::valueOrDefault<bool>(*this);
}

int orv_json::value_proxy::get_enum_value() const {
    const json& value = impl::member(*this);
    if (value.is_null()) return 0;
    if (value.is_number_integer()) return value.get<int>();
    if (!value.is_string()) {
        std::fprintf(stderr,
                     "[JSON DEBUG] Field '%s' has unexpected type (not string or int), defaulting "
                     "to 0\n",
                     m_key.c_str());
        return 0;
    }
    const char* const text = value.get_ref<const std::string&>().c_str();
    try {
        return std::stoi(text);
    } catch (const std::logic_error&) {  // no digits, or too many
        std::fprintf(stderr,
                     "[JSON DEBUG] Field '%s' received string value '%s' but is defined as "
                     "ENUM_TYPE (should be STRING_ENUM_TYPE?)\n",
                     m_key.c_str(), text);
        return 0;
    }
}

orv::string orv_json::value_proxy::get_json_string() const {
    const json& value = impl::member(*this);
    return value.is_null() ? "{}" : value.dump();
}
