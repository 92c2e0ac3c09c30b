#pragma once
#include "app/screens/hero_screen.h"
#include "platform/bluetooth/central_manager.h"
#include "ui/framework/menu/overflow_menu.h"
#include "watch_faces/screens/installed_faces_screen.h"
#include "watch_link/transport/connection_listener.h"

namespace dulm {

/// The first screen: says whether the watch is connected, and leads to all others. While no watch is paired it has the pairing flow in
/// front of it.
class BXEHomePageController : public HeroScreen,
                              public BXRConnectionListener,
                              public CBCentralManagerDelegate,
                              public BXEInstalledWatchFacesMenuViewControllerDelegate {
public:
    void userDidSelectMoreButton();  // slides the installed watch faces in
    void installedWatchFacesMenuViewControllerWillDismiss(BXEInstalledWatchFacesMenuViewController&) override { installedFaces_ = nullptr; }

    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    std::shared_ptr<UIViewController> childViewControllerForStatusBarStyle() const override;

    void onPeerConnecting() override { showState(); }
    void onPeerConnected() override { showState(); }
    void onPeerDisconnected() override { showState(); }
    void centralManagerDidUpdateState(CBCentralManager&) override { showState(); }

private:
    void showState();
    void showOverflowButton();
    void showOverflowMenu(UIView& button);
    void showPairingFlow(bool animated);
    void showHelpForOldSystem();
    void showHelpOnLocation();
    void askForPermissions();

    std::shared_ptr<CBCentralManager> bluetooth_;  // only to know whether it is on
    Views cards_;
    std::shared_ptr<UIView> pairAgainButton_;
    std::shared_ptr<JEUOverflowMenuController> overflowMenu_;
    std::shared_ptr<UIViewController> installedFaces_;
    bool hasAskedForPermissions_ = false;
};

}  // namespace dulm
