#pragma once
#include "foundation/async/pending_call.h"
#include "watch_faces/model/face_items.h"
#include "watch_faces/model/watch_face_base.h"
#include "watch_link/data/data_service.h"

namespace dulm {

/// A face on the watch, as one version of its item describes it: a newer item makes a new object. Lives on the main thread.
class BXRInstalledWatchFace : public BXRWatchFaceBase {
public:
    using Ref = std::shared_ptr<BXRInstalledWatchFace>;
    /// With the same picture, it takes over the preview of the object that it replaces.
    explicit BXRInstalledWatchFace(const BXRDataItemRecord& dataItem, const Ref& former = nullptr);

    const std::string& package() const { return package_; }
    const std::string& activity() const { return activity_; }
    std::string componentName() const { return watchFaceComponentName(package_, activity_); }
    const std::string& title() const { return title_; }
    NSURL previewImageURL() const override;

    /// Asks the watch to show this face, if it is connected and shows another. It is `activating` until the watch names any face anew, or
    /// hasn't for a minute.
    void activate();
    bool active() const;
    bool activating() const;

private:
    void didMake() override;

    const std::string package_, activity_, title_;
    std::string digestOfWatchsPreview_;  // empty while it has sent none
    std::optional<Data> watchsPreview_;  // until it's being decoded
};

class BXEInstalledWatchFacesListener {
public:
    virtual ~BXEInstalledWatchFacesListener() = default;
    virtual void watchFaceIsInstalled(const BXRInstalledWatchFace::Ref&) {}  // also when its item has only changed
    virtual void watchFaceDidUninstall(const std::string& /*activity*/, const std::string& /*package*/) {}
    virtual void watchFaceDidDeactivate(const BXRInstalledWatchFace::Ref&) {}  // before the next one is announced
    virtual void watchFaceDidActivate(const BXRInstalledWatchFace::Ref&) {}    // also when it was active already
    virtual void watchFaceActivationDidFail() {}                               // the watch names none
};

/// The faces on the watch, but for those that the store hides. Follows the watch's items. Lives on the main thread.
class BXRInstalledWatchFaces : public NSObject, public BXRDataItemListener, public BXRConnectionListener {
public:
    using Face = BXRInstalledWatchFace::Ref;
    static BXRInstalledWatchFaces& sharedInstance() { return shared<BXRInstalledWatchFaces>(); }

    void addListener(const std::shared_ptr<BXEInstalledWatchFacesListener>& listener) { listeners_.add(listener); }
    void removeListener(const std::shared_ptr<BXEInstalledWatchFacesListener>& listener) { listeners_.remove(listener); }

    std::vector<Face> allInstalledWatchFaces() const;  // by title
    bool hasFaceOfPackage(const std::string& package) const;
    Face installedWatchFace(const std::string& componentName);  // null when there is none
    std::vector<Face> installedWatchFaces(const std::vector<std::string>& componentNames);

    void activate(const std::string& componentName);
    bool isActive(const std::string& componentName) const { return componentName == activeComponentName_; }
    bool isActivating(const std::string& componentName) const { return activation_ && activation_->componentName == componentName; }

    void refresh();  // starts over from the stored items
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override { processDataItem(*record); }
    void onPeerConnected() override { askForActivation(); }  // once more: a link that breaks swallows what was on its way

private:
    /// What the user has chosen and the watch doesn't show yet.
    struct Activation {
        std::string componentName;
        int64_t oldSeqId;              // of the watch's item then
        std::set<std::string> before;  // chosen shortly before; the watch may still name them on its way here
    };
    void didMake() override;
    void askForActivation();
    void processDataItem(const BXRDataItemRecord& record);
    void processActivation(const BXRDataItemRecord& record);
    void setWatchFaceFromDataItem(const BXRDataItemRecord& record);
    void removeWatchFace(const std::string& activity, const std::string& package);

    Listeners<BXEInstalledWatchFacesListener> listeners_;
    std::map<std::string, Face> installedWatchFacesByComponentName_;
    std::optional<std::string> activeComponentName_;  // also when that face isn't installed
    std::optional<Activation> activation_;
    PendingCall activationTimeout_;
    Retry readingAgain_{Retry::disk};
};

}  // namespace dulm
