#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

#include <memory>

/// A JSON value, read and written by member name: `json["port"] = 5060; int port = json["port"];`.
/// Used by one thread at a time. Text that is not JSON, or a member read as what it is not, throws
/// an exception derived from std::exception. Keys and texts end at their first zero byte.
class ORVANE_API orv_json {
    struct impl;

public:
    class value_proxy;

    orv_json();  ///< null
    orv_json(const orv::string& text);
    orv_json(const char* text);
    orv_json(int number);
    orv_json(unsigned int number);
    orv_json(long number);
    orv_json(unsigned long number);
    orv_json(long long number);
    orv_json(unsigned long long number);
    orv_json(float number);
    orv_json(double number);
    orv_json(bool boolean);

    orv_json(const orv_json& other);
    /// `other` may then only be assigned to or destroyed.
    orv_json(orv_json&& other) noexcept;
    orv_json& operator=(const orv_json& other);
    orv_json& operator=(orv_json&& other) noexcept;
    ~orv_json();

    /// Throws unless `text` is one JSON document, nested at most 512 levels deep.
    static orv_json parse(const orv::string& text);
    /// Members come in the order of their keys. An `indent` below 0 leaves out all white space.
    /// Throws if a text is not UTF-8. Peers send such texts, too: an event handler that lets the
    /// exception out ends the program.
    orv::string dump(int indent) const;

    /// Names a member of this object, which need not exist yet. The proxy must not outlive it.
    value_proxy operator[](const orv::string& key);
    value_proxy operator[](const char* key);
    value_proxy at(const orv::string& key);
    value_proxy at(const char* key);
    bool has_field(const orv::string& key) const;
    bool has_field(const char* key) const;

    static orv_json create_array();
    /// Replaces whatever this value was by an empty array.
    void make_array();
    bool is_array_type() const;
    unsigned int get_array_size() const;
    /// The element as JSON text, so a text comes in quotes; "null" if there is no such element.
    orv::string get_array_element(unsigned int index) const;
    /// Takes JSON text, too. What is no array becomes an empty one first.
    void append_element(const orv::string& json);

private:
    std::unique_ptr<impl> m_value;
};

/// One member of an object. Every use looks it up again: a null owner becomes an object, an absent
/// member becomes null, and any other owner throws. Null reads as 0, false or "".
class ORVANE_API orv_json::value_proxy {
public:
    value_proxy(orv_json* owner, const orv::string& key);
    value_proxy(const value_proxy& other);

    /// Copies the value of the other member, like every assignment here.
    value_proxy& operator=(const value_proxy& other);
    value_proxy& operator=(const orv_json& value);
    value_proxy& operator=(const orv::string& text);
    value_proxy& operator=(const char* text);
    value_proxy& operator=(int number);
    value_proxy& operator=(unsigned int number);
    value_proxy& operator=(long number);
    value_proxy& operator=(unsigned long number);
    value_proxy& operator=(long long number);
    value_proxy& operator=(unsigned long long number);
    value_proxy& operator=(float number);
    value_proxy& operator=(double number);
    value_proxy& operator=(bool boolean);
    void set_enum_value(int number);

    operator orv::string() const;
    /// Integers that are too long lose their upper bits; fractions are cut off.
    operator int() const;
    operator unsigned int() const;
    operator long() const;
    operator unsigned long() const;
    operator long long() const;
    operator unsigned long long() const;
    operator float() const;
    operator double() const;
    operator bool() const;
    /// Takes a number in a text, too; 0 if there is none.
    int get_enum_value() const;
    /// The member as JSON text; "{}" for null.
    orv::string get_json_string() const;

    /// Members of members are out of reach; without this, `json["a"]["b"]` would index the text
    /// "b".
    template <class Key>
    void operator[](const Key&) const = delete;

private:
    friend struct orv_json::impl;

    orv_json* m_owner;
    orv::string m_key;
};
