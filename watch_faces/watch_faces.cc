/*
 * Starts the watch face code and passes the app's calls on to the shared objects that do the work.
 * One shared object hooks into every link to the watch and, once that is arranged, resumes the
 * package orders left from before the launch.
 */
#include "watch_faces/watch_faces.h"

#include "watch_faces/model/favorite_watch_faces.h"
#include "watch_faces/model/frame_image_fetcher.h"
#include "watch_faces/model/store.h"
#include "watch_faces/transfer/hvq_core_updater.h"
#include "watch_link/wearable_service.h"

namespace dulm {

namespace {

class WatchFacesOnTheLink : public NSObject {
    void didMake() override {
        BXRWearableService::sharedInstance().attachToEveryLink(this, [this] {
            // Each link gets a new updater in place of the former one, while the store is shared
            // between links.
            hvqCoreUpdater_ = make<BXRHVQCoreUpdater>();
            BXRWatchFaceStore::sharedInstance();
        });
        BXRPkgInstallationTransfer::goOnAfterLaunch();
    }
    std::shared_ptr<BXRHVQCoreUpdater> hvqCoreUpdater_;
};

}  // namespace

// Making the shared object is what starts everything, so the result isn't needed.
void startWatchFaces() { shared<WatchFacesOnTheLink>(); }

void BXEWatchFacesReplacement::refreshInstalledWatchFaces() { BXRInstalledWatchFaces::sharedInstance().refresh(); }
void BXEWatchFacesReplacement::refreshFavoriteWatchFaces() { BXRFavoriteWatchFaces::sharedInstance().refresh(); }
void BXEWatchFacesReplacement::clearWatchFaceStore() { BXRWatchFaceStore::sharedInstance().clearState(); }
void BXEWatchFacesReplacement::onUnpairedFromOldDevice() { BXRPkgInstallationTransfer::onUnpairedFromOldDevice(); }
void BXEWatchFacesReplacement::clearCachedFrameImage() { BXRWatchFaceFrameImageFetcher::sharedInstance().clearCachedFrameImage(); }

}  // namespace dulm
