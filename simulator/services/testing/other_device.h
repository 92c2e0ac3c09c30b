#pragma once
#include "simulator/services/services.h"
#include "simulator/services/users.h"

namespace dulm {
class HXBRequestPayload;
}

namespace dulm::services {

/// Another device of the same person, which changes the account while the phone may be off or in a tunnel. It speaks as any phone does, and
/// the services always hear it, whatever they do to ours.
class OtherDevice {
public:
    OtherDevice(Services& services, const User& user) : services_(services), user_(user) {}

    void setReporting(bool on) { setLocationSwitch("reporting", on); }  // its own
    void setReportingOfOthers(bool on);                                 // of all that the account's list names
    bool doOthersReport();
    void setHistory(bool on) { setLocationSwitch("history", on); }
    void setOptedIn(bool on);      // to the assistant
    void setWeatherCard(bool on);  // which it takes from whoever has opted in

    // On a web page.
    void setPictures(bool on);  // off: removed, by everybody at once
    void setPlans(bool on);     // off: cancelled until further notice

private:
    std::vector<Value> others();
    Value callLocations(const std::string& method, Dictionary params);
    void setLocationSwitch(const std::string& name, bool on);
    void askAssistant(HXBRequestPayload& payload);

    Services& services_;
    const User& user_;
};

}  // namespace dulm::services
