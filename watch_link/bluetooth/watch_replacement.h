#pragma once

namespace dulm {

/// What watch faces and application packages keep of the phone's watch, and have to let go of when the phone is paired anew.
/// The application binds it in the service locator. Called on the main thread.
class BXRWatchReplacementListener {
public:
    virtual ~BXRWatchReplacementListener() = default;
    virtual void refreshInstalledWatchFaces() = 0;
    virtual void refreshFavoriteWatchFaces() = 0;
    virtual void clearWatchFaceStore() = 0;
    virtual void onUnpairedFromOldDevice() = 0;  // for packages on their way to it
    virtual void clearCachedFrameImage() = 0;    // the picture of the watch itself
};

}  // namespace dulm
