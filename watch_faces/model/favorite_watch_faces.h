#pragma once
#include "watch_link/data/data_service.h"

namespace dulm {

class BXEFavoriteWatchFacesListener {
public:
    virtual ~BXEFavoriteWatchFacesListener() = default;
    virtual void favoriteWatchFacesDidChange(const std::vector<std::string>& componentNames) = 0;
};

/// At most three faces: the active one, then those that the watch ranks highest. None until the watch has finished its first
/// synchronisation. Lives on the main thread.
class BXRFavoriteWatchFaces : public NSObject, public BXRDataItemListener {
public:
    static BXRFavoriteWatchFaces& sharedInstance() { return shared<BXRFavoriteWatchFaces>(); }

    void addListener(const std::shared_ptr<BXEFavoriteWatchFacesListener>& listener) { listeners_.add(listener); }
    void removeListener(const std::shared_ptr<BXEFavoriteWatchFacesListener>& listener) { listeners_.remove(listener); }
    const std::vector<std::string>& currentFavorites() const { return currentFavoritesByComponentName_; }

    void refresh();  // starts over from the stored items
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override;

private:
    struct Standing {
        double frecencyScore;
        std::string title;
    };
    void didMake() override;
    void takeNoteOf(const BXRDataItemRecord& record);
    void updateCurrentFavorites();
    void notifyListeners();

    Listeners<BXEFavoriteWatchFacesListener> listeners_;
    std::optional<std::string> activeWatchFaceComponentName_;
    std::map<std::string, Standing> standingsByComponentName_;
    std::vector<std::string> currentFavoritesByComponentName_;
    bool finishedFirstSync_ = false;
    Retry readingAgain_{Retry::disk};
};

}  // namespace dulm
