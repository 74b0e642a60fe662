#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace Orvane::Schema {

/// A field as it is registered.
struct FieldTexts {
    std::string name;
    std::string declaredType;  ///< in C++
    std::string schemaType;    ///< "auto": as the declared type has it
    std::string defaultText;   ///< of an "array", the type of an element
    bool flag = false;
};

struct Field : FieldTexts {
    std::vector<std::string> enumValues;  ///< that it can have, as they were when it was registered
};

/// The process's one description of public enumerations and records, by their simple names. It is
/// made when somebody asks for it first. Any thread.
class Registry {
public:
    static Registry& instance();

    void addEnum(const std::string& name, std::vector<std::string> values);
    void addType(const std::string& name, std::vector<FieldTexts> fields);

    std::map<std::string, std::vector<std::string>> enums() const;
    std::map<std::string, std::vector<Field>> types() const;

private:
    Registry();
    const std::vector<std::string>* findEnum(const std::string& declaredType) const;
    std::string inferSchemaType(const std::string& declaredType) const;

    mutable std::mutex mMutex;
    std::map<std::string, std::vector<std::string>> mEnums;
    std::map<std::string, std::vector<Field>> mTypes;
};

}  // namespace Orvane::Schema
