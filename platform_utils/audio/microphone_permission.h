#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Whether the application may use the microphone. The phone's user is asked once; in each later run their answer has to be fetched before
/// it is known, which shows nothing. Any thread.
class VRNMicPermissionController : public NSObject {
public:
    using Completion = std::function<void(bool granted)>;
    static VRNMicPermissionController& sharedInstance() { return shared<VRNMicPermissionController>(); }

    static bool supportsRequestRecordPermission();  // older systems grant it to everybody
    bool requestWillTriggerModalDialog() const;
    bool havePermissionToUseMicrophone() const;
    void requestPermissionToUseMicrophone(Completion completion = {});
    /// Fetches the answer if there is one. An application that ran before it knew this class has asked already.
    void checkForPermissionToUseMicWithoutOpeningDialog(bool hasRunBefore, Completion completion = {});

private:
    enum class Answer { None, Refused, Granted };
    std::atomic<Answer> answer_ = Answer::None;  // in this run
};

}  // namespace dulm
