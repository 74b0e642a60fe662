/*
 * Carries the requests of a proxy to one module of the server and hands incoming messages to the
 * readers registered for their names. `send` writes the JSON on the calling thread and posts it to
 * the worker, where the client sends it; the callback `sent` runs there too, which is how `ask`
 * registers its question. The constructor joins the client, so `Release` has to leave it before
 * the object goes.
 */
#include "JsonProxyModule.h"

#include "JsonApiClientInterface.h"

namespace Orvane::JsonApi {

JsonProxyModule::JsonProxyModule(PhoneInterface* phone, const char* serverModule)
    : mPhone(phone),
      mClient(dynamic_cast<JsonApiClientInterface*>(JsonApiClient::getInterface(phone))),
      mServerModule(serverModule) {
    mClient->join(this);
}

void JsonProxyModule::Release() {
    mClient->leave(this);
    delete this;
}

unsigned int JsonProxyModule::newHandle() const {
    return mClient->generateHandle();
}

void JsonProxyModule::processIncoming(const rapidjson::Value& function) {
    const rapidjson::Value* const name = Json::findMember(function, "functionName");
    // A message whose name is missing or no string is dropped silently, like one that nobody
    // registered through `on`.
    if (!name || !name->IsString()) return;
    const auto reader = mReaders.find(std::string_view(name->GetString(), name->GetStringLength()));
    if (reader != mReaders.end()) reader->second(function);
}

void JsonProxyModule::logCallback(const char* name) const {
    // Of "ThingJsonApi" the proxy is ThingJsonProxyInterface.
    LOG_AT(Debug, logSubsystem(),
           std::string_view(mServerModule, std::strlen(mServerModule) - std::strlen("Api"))
               << "ProxyInterface::processIncomingImpl(): triggering " << name << " callback");
}

void JsonProxyModule::onSession(Session session) {
    for (AnswersBase* answers : mAnswers) answers->onSession(session);
}

int JsonProxyModule::send(const char* function, const char* keys,
                          std::initializer_list<Argument> arguments, std::function<void()> sent) {
    if (!mClient->isOpen()) {
        LOG_AT(Err, logSubsystem(),
               mServerModule << "::" << function << " is not sent: there is no connection");
        return kFailed;
    }
    const Json::JsonDataPtr message;
    Json::JsonFunctionSerializer writer(message, false, mServerModule, function, false);
    // `keys` is the argument text of the macro: of "thing, settings" the first round takes 5
    // characters, the second skips ", " and takes 8. There must be as many names as arguments.
    for (const Argument& argument : arguments) {
        keys += std::strspn(keys, ", ");
        const std::size_t length = std::strcspn(keys, ",");
        writer.Key(keys, static_cast<rapidjson::SizeType>(length));
        argument.write(writer, argument.value);
        keys += length;
    }
    writer.finalize();
    mPhone->getSdkReactor()->post(
        resip::makeStaticReadCallback([client = mClient, message, sent = std::move(sent)] {
            // The connection may have gone since `isOpen` was asked. Then `sent` does not run,
            // although the caller already has his 0.
            if (client->send(message) && sent) sent();
        }));
    return 0;
}

bool JsonProxyModule::mayWait(const char* function) const {
    if (!mPhone->getSdkReactor()->isCurrentThread()) return true;
    LOG_AT(Err, logSubsystem(),
           mServerModule << "::" << function << " would wait for its own thread");
    return false;
}

void JsonProxyModule::logNotOffered(const char* function) const {
    LOG_AT(Warning, logSubsystem(),
           mServerModule << " does not offer " << function << ": nothing is done");
}

}  // namespace Orvane::JsonApi
