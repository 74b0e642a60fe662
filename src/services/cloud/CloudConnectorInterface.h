#pragma once

#include "CloudConnectorImpl.h"
#include "CloudPhones.h"
#include "phone/events/EventSource.h"
#include "phone/network/NetworkChangeManagerInterface.h"

namespace Orvane::CloudConnector {

class CloudConnectorInterface final
    : public EventSource<CloudConnectorHandle, CloudConnectorHandler, EventSyncHandlerBase>,
      public PhoneModule,
      public CloudConnectorManager,
      public EventSyncHandler<NetworkChangeHandler> {
public:
    explicit CloudConnectorInterface(PhoneInterface* phone);

    // ---- For connectors, on the worker.

    PhoneInterface* phone() const { return mPhone; }
    template <typename Event>
    void fire(const char* name, int (CloudConnectorHandler::*member)(unsigned, const Event&),
              CloudConnectorHandle connector, const Event& event) {
        fireEvent(name, member, connector, connector, event);
    }
    /// For `getPhone`, from the next event on.
    void addPhone(CloudConnectorHandle connector, const ServiceDesc& service,
                  const CloudPhones::Phone& phone);
    /// After the events so far.
    void removePhone(CloudConnectorHandle connector, const ServiceDesc& service,
                     const CloudPhones::Phone& phone);

    // ---- CloudConnectorManager

    int process(int timeout) override { return EventSource::process(timeout); }
    void interruptProcess() override { EventSource::interruptProcess(); }
    void setCallbackHook(void (*function)(void*), void* context) override {
        EventSource::setCallbackHook(function, context);
    }
    CloudConnectorHandle createCloudConnector() override;
    int setHandler(CloudConnectorHandle connector, CloudConnectorHandler* handler) override {
        return EventSource::setHandler(connector, handler);
    }
    int setConnectionSettings(CloudConnectorHandle connector,
                              const CloudConnectorSettings& settings) override;
    int requestService(CloudConnectorHandle connector, const ServiceDescription& service) override;
    int connectToServices(CloudConnectorHandle connector) override;
    Phone* getPhone(CloudConnectorHandle connector, const ServiceDescription& service) override;
    int disconnectService(CloudConnectorHandle connector,
                          const ServiceDescription& service) override;
    int addUser(CloudConnectorHandle connector, const AddUserRequest& request) override;
    int logout(CloudConnectorHandle connector) override;
    int destroy(CloudConnectorHandle connector) override;

    // ---- PhoneModule

    void PreRelease() override;
    void Release() override;

private:
    int onNetworkChange(const NetworkChangeEvent& event) override;

    /// `name` is the caller's, for the log.
    int post(const char* name, CloudConnectorHandle connector,
             std::function<void(CloudConnectorImpl&)> work);
    void queue(std::function<void(CloudPhones&)> work);
    void end(CloudConnectorHandle connector, CloudConnectorImpl& impl);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef{mPhone};
    NetworkChangeManagerInterface* const mNetwork;
    const std::shared_ptr<CloudPhones> mPhones = std::make_shared<CloudPhones>();
    std::map<CloudConnectorHandle, std::shared_ptr<CloudConnectorImpl>> mConnectors;
};

}  // namespace Orvane::CloudConnector
