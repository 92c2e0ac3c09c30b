#pragma once
#include "ui/framework/progress/progress_bar.h"
#include "watch_faces/screens/grid_screen.h"

namespace dulm {

class BXEWatchFaceStoreViewDelegate {
public:
    virtual ~BXEWatchFaceStoreViewDelegate() = default;
    virtual void storeWasDismissed() = 0;  // by `doneButtonPressed`, not by the header's way back
};

/// The packages that the store offers; a tap opens one's page. It says "Loading…" until the index has come, and
/// asks for a fresh one whenever it appears. Main thread.
class BXEWatchFaceStoreViewController : public WatchFaceGridScreen {
public:
    explicit BXEWatchFaceStoreViewController(std::weak_ptr<BXEWatchFaceStoreViewDelegate> delegate) : delegate_(std::move(delegate)) {}

    void doneButtonPressed();
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void packageWasSelected(const BXRWatchFacePackage::Ref& package) override;

private:
    void showProgressBar();
    void populateCollectionView();

    const std::weak_ptr<BXEWatchFaceStoreViewDelegate> delegate_;
    std::shared_ptr<JEUProgressBar> progressBar_;  // null when the index was at hand
    bool isLoaded_ = false;
};

}  // namespace dulm
