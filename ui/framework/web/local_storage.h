#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Where web views of the older kind keep what pages store on the phone. Main thread.
class JEULocalStorageController : public NSObject {
public:
    static JEULocalStorageController& sharedInstance() { return shared<JEULocalStorageController>(); }
    static void setup() { sharedInstance().configureUserDefaults(); }  // before there is a web view
    std::string localStoragePath();
    void deleteLocalStorage();

private:
    void configureUserDefaults();
};

}  // namespace dulm
