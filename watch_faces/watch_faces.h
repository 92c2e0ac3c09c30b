#pragma once
#include "platform/base/object.h"
#include "watch_link/bluetooth/watch_replacement.h"

namespace dulm {

/// For the application's launch, on the main thread. From now on every link that is brought up has an updater of the watch's services
/// package, and the store is preloaded with the first.
void startWatchFaces();

/// Lets go of the former watch's faces, store, packages and frame. The application binds it for the link.
class BXEWatchFacesReplacement : public NSObject, public BXRWatchReplacementListener {
public:
    void refreshInstalledWatchFaces() override;
    void refreshFavoriteWatchFaces() override;
    void clearWatchFaceStore() override;
    void onUnpairedFromOldDevice() override;
    void clearCachedFrameImage() override;
};

}  // namespace dulm
