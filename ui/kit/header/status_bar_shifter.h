#pragma once
#include "platform/ui/view.h"

namespace dulm {

class NRVStatusBarShifter;

class NRVStatusBarShifterDelegate {
public:
    virtual ~NRVStatusBarShifterDelegate() = default;
    virtual void statusBarShifterNeedsStatusBarAppearanceUpdate(NRVStatusBarShifter&) = 0;
    virtual void statusBarShifterWantsSnapshotViewAdded(NRVStatusBarShifter&, const std::shared_ptr<UIView>& view) = 0;
};

/// Lets the status bar leave the screen with a header. The system can only show or hide it, so a picture of it rides on the header
/// until the minute is over, when the picture's clock would be wrong. Main thread.
///
///     ShowsReal ── the header moves ──→ ShowsSnapshot ── it gets stale ──→ SnapshotInvalid
///         ↑──────────────────── the header is back ───────────────────────────────┘
class NRVStatusBarShifter : public NSObject {
public:
    static constexpr double statusBarHeight = 20;
    ~NRVStatusBarShifter() override;

    std::weak_ptr<NRVStatusBarShifterDelegate> delegate;
    bool snapshottingEnabled = true;  // false: the real one shows until the header has passed it
    bool isEnabled() const { return enabled_; }
    void setEnabled(bool enabled);

    void setOffset(double offset);  // how far the header has gone up
    bool prefersStatusBarHidden() const { return prefersStatusBarHidden_; }
    void invalidateSnapshot();
    void interfaceOrientationWillChange() { setReplicaHidden(true); }
    void interfaceOrientationDidChange() { setReplicaHidden(false); }

private:
    enum State { ShowsReal, ShowsSnapshot, SnapshotInvalid };
    bool canUpdateStatusBarFrame() const;
    bool shouldInvalidateSnapshot() const;
    void enter(State state);
    void takeSnapshot();
    void setReplicaHidden(bool hidden);
    void setPrefersStatusBarHidden(bool hidden);

    State state_ = ShowsReal;
    bool enabled_ = true, prefersStatusBarHidden_ = false, prefersStatusBarHiddenWhileInvalid_ = false;
    std::shared_ptr<UIView> replicaView_;
    CGRect originalStatusBarFrame_;
    Date replicaEnd_;
    std::shared_ptr<Timer> replicaInvalidatorTimer_;
};

}  // namespace dulm
