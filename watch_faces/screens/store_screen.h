#pragma once
#include "analytics/lost_connection/lost_connection_view_controller.h"
#include "foundation/async/pending_call.h"
#include "ui/framework/progress/progress_bar.h"
#include "ui/kit/dialogs/messages/slow_server_notice.h"
#include "watch_faces/screens/grid_screen.h"

namespace dulm {

class BXEWatchFaceStoreViewDelegate {
public:
    virtual ~BXEWatchFaceStoreViewDelegate() = default;
    virtual void storeWasDismissed() = 0;  // by `doneButtonPressed`, not by the header's way back
};

/// The packages that the store offers; a tap opens one's page. It says "Loading…" until the index has come, and
/// asks for a fresh one whenever it appears. While the store can't be reached it says so, and tries again. Main thread.
class BXEWatchFaceStoreViewController : public WatchFaceGridScreen, public JEULostConnectionViewControllerDelegate {
public:
    explicit BXEWatchFaceStoreViewController(std::weak_ptr<BXEWatchFaceStoreViewDelegate> delegate) : delegate_(std::move(delegate)) {}

    void doneButtonPressed();
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void retryLostConnection(JEULostConnectionViewController&) override { populateCollectionView(); }
    void packageWasSelected(const BXRWatchFacePackage::Ref& package) override;

private:
    void showProgressBar();
    void populateCollectionView();
    void endWaiting();
    void showLostConnection();

    const std::weak_ptr<BXEWatchFaceStoreViewDelegate> delegate_;
    std::shared_ptr<JEUProgressBar> progressBar_;  // null when the index was at hand
    const std::shared_ptr<JEULostConnectionViewController> lostConnection_ =
        make<JEULostConnectionViewController>(JEULostConnectionViewController::SearchResults);
    PendingCall patience_;
    FUESlowServerNotice slowServer_;
    bool isLoaded_ = false;
};

}  // namespace dulm
