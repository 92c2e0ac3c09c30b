#pragma once
#include "ui/framework/labels/label.h"
#include "ui/kit/core/button.h"
#include "ui/kit/dialogs/messages/slow_server_notice.h"
#include "watch_faces/model/package.h"

namespace dulm {

/// Installs a package on the watch or removes it, and shows the way there: a sweep while it is downloaded, a filling bar while it goes to
/// the watch, and a word until the watch has spoken. While the watch is away, or the phone has no room, it says so, and an installation can
/// be called off. A package tells only the last bar that was made for it. Main thread.
class BXEWatchFaceInstallationBarView : public UIView {
public:
    using Status = BXRWatchFaceInstallationStatus;
    explicit BXEWatchFaceInstallationBarView(BXRWatchFacePackage::Ref package);

    void updateTransferProgress(double percentage, Status inState);
    const std::shared_ptr<UIView>& progressBarFilledView() const { return progressBarFilledView_; }
    void layoutSubviews() override;
    void didMoveToWindow() override { tellIfServerIsSlow(); }

private:
    void didMake() override;
    void configureForState(Status status);
    void tellIfServerIsSlow();
    void showThatItWaits();
    void swapSubviewsForState(Status status);
    void showOnly(const std::vector<std::shared_ptr<UIView>>& views, const std::vector<std::string>& equations);
    void styleSubviewsForState(Status status);
    void showTransferProgress(double percentage);
    bool shouldShowIndeterminateProgress() const;
    void showIndeterminateProgress();
    void userDidSelectInstallUninstallButton();
    void confirmUninstallation();

    const BXRWatchFacePackage::Ref package_;
    const std::shared_ptr<BWLButton> installUninstallButton_ = BWLButton::raisedButton();
    const std::shared_ptr<UIView> progressBarView_ = make<UIView>(), progressBarFilledView_ = make<UIView>();
    const std::shared_ptr<BXRLabel> progressBarLeftLabel_, progressBarRightLabel_, installingUninstallingLabel_;
    Status status_ = BXRWatchFaceInstallationStatusNotInstalled;
    bool waitsForRoom_ = package_->installation()->waitsForRoom();
    std::string obstacle_;  // for which it waits; mostly none
    bool showingIndeterminateProgress_ = false;
    FUESlowServerNotice slowServer_;
};

}  // namespace dulm
