#pragma once

#include <functional>
#include <initializer_list>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "Answers.h"
#include "base/LogSubsystem.h"
#include "base/json/ReadMember.h"
#include "base/json/WriteMember.h"
#include "phone/PhoneModule.h"

namespace Orvane {
class PhoneInterface;
}

namespace Orvane::JsonApi {

class JsonApiClientInterface;

/// The names of the variables that a request sends, which are its keys: "account, settings".
struct Keys {
    consteval Keys(const char* names) : text(names) {
        for (const char* c = names; *c; ++c) {
            if (*c != ',' && *c != ' ' && *c != '_' && !('0' <= *c && *c <= '9') &&
                !('a' <= *c && *c <= 'z') && !('A' <= *c && *c <= 'Z')) {
                throw "only variables have names";
            }
        }
    }
    const char* text;
};

/// A value and the way to write it. It lives until the end of the statement.
struct Argument {
    template <typename T>
    explicit Argument(const T& value)
        : value(&value), write([](Json::CommandWriter& writer, const void* self) {
              Json::Write(writer, *static_cast<const T*>(self));
          }) {}

    const void* value;
    void (*write)(Json::CommandWriter&, const void*);
};

/// What the proxies of all managers have in common: requests to one module of the server, and
/// readers for what it sends.
class JsonProxyModule : public PhoneModule, public JsonApiClientModule {
public:
    void Release() override;
    void processIncoming(const rapidjson::Value& function) final;
    void onSession(Session session) override;

protected:
    using Reader = std::function<void(const rapidjson::Value& function)>;

    JsonProxyModule(PhoneInterface* phone, const char* serverModule);

    /// Whose lines of the log those about this proxy are.
    virtual const LogSubsystem& logSubsystem() const { return LogSubsystem::REMOTE_CONTROL; }

    PhoneInterface* phone() const { return mPhone; }
    JsonApiClientInterface& client() const { return *mClient; }
    /// See JsonApiClient::generateHandle.
    unsigned int newHandle() const;

    /// `read` gets every message with this name.
    void on(const char* name, Reader read) { mReaders[name] = std::move(read); }

    /// Use REQUEST: `function` and `keys` are then the names that stand in the code anyway. Any
    /// thread; goes out in the order of the calls. kFailed without a connection.
    template <typename... Values>
    int request(const char* function, Keys keys, const Values&... values) {
        return send(function, keys.text, {Argument(values)...}, {});
    }

    /// Use ASK. Waits for the answer; never on the worker, which would wait for itself.
    template <typename Value, typename... Values>
    Value ask(Answers<Value>& answers, const char* function, Keys keys, const Values&... values) {
        if (!mayWait(function)) return answers.none();
        return answers.ask([&](auto question) {
            return send(function, keys.text, {Argument(values)...},
                        [&answers, question = std::move(question)]() mutable {
                            answers.add(std::move(question));
                        });
        });
    }
    /// The message `name` is an answer, and `key` holds it; without that it is none.
    template <typename Value>
    void answer(const char* name, const char* key, Answers<Value>& answers) {
        add(answers);
        on(name, [key, &answers](const rapidjson::Value& function) {
            Value value = answers.none();
            Json::ReadMember(function, key, value);
            answers.answer(value);
        });
    }
    /// For answers that a reader of its own finds.
    void add(AnswersBase& answers) { mAnswers.push_back(&answers); }

    /// For events. Lines of the other phone's log make none here: both may write to one log.
    void logCallback(const char* name) const;
    /// For what the server does not offer: the log says so, and the caller gets `result`.
    template <typename Result = int>
    Result notOffered(const char* function, Result result = {}) const {
        logNotOffered(function);
        return result;
    }

private:
    /// `sent` runs on the worker once the message is on its way.
    int send(const char* function, const char* keys, std::initializer_list<Argument> arguments,
             std::function<void()> sent);
    bool mayWait(const char* function) const;
    void logNotOffered(const char* function) const;

    PhoneInterface* const mPhone;
    JsonApiClientInterface* const mClient;
    const char* const mServerModule;
    std::map<std::string, Reader, std::less<>> mReaders;
    std::vector<AnswersBase*> mAnswers;
};

}  // namespace Orvane::JsonApi

/// Sends the operation in which it stands, with those of its parameters that are listed: their
/// names are the keys. REQUEST_AS gives the function another name; ASK waits for the server's
/// answer. Not inside a lambda, which has a name of its own.
#define REQUEST(...) this->request(__func__, #__VA_ARGS__ __VA_OPT__(, ) __VA_ARGS__)
#define REQUEST_AS(name, ...) this->request(#name, #__VA_ARGS__ __VA_OPT__(, ) __VA_ARGS__)
#define ASK(answers, ...) this->ask(answers, __func__, #__VA_ARGS__ __VA_OPT__(, ) __VA_ARGS__)
/// What an operation returns that the server does not offer.
#define NOT_OFFERED(...) this->notOffered(__func__ __VA_OPT__(, ) __VA_ARGS__)
