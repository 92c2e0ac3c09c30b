#pragma once
#include "platform/ui/label.h"
#include "ui/framework/base/view_controller.h"
#include "ui/kit/core/activity_indicator.h"

namespace dulm {

/// The small panel that shows how a picture of a page gets among the saved photos. It lies over everything in the application's window, and
/// fades by itself; each picture has its own. Main thread.
class JEUSaveImageViewController : public JEUViewController {
public:
    static std::shared_ptr<JEUSaveImageViewController> saveImageViewController() { return make<JEUSaveImageViewController>(); }

    void displayFetchStarted();
    void displayFetchCompleted() {}  // it goes on to be saved
    void displayFetchFailedError();
    void displaySaveStarted();
    void displaySaveCompleted();
    void displaySaveFailedWithError(const NSError& error);
    void displayShareFailedError();
    void displayErrorWithMessage(const std::string& message);  // empty: something went wrong
    void dismiss() { dismissControllerAfterDelay(0); }
    void dismissControllerAfterDelay(double seconds);

    void viewDidLoad() override;

private:
    void say(const char* key, const char* english);
    void stopSpinner();

    std::shared_ptr<UIView> panelView_;
    std::shared_ptr<BWLActivityIndicator> activityIndicator_;
    std::shared_ptr<UILabel> label_;
};

}  // namespace dulm
