#pragma once
#include "foundation/async/pending_call.h"
#include "ui/kit/web/web_view_controller.h"
#include "watch_link/data/data_service.h"
#include "watch_link/transport/connection_listener.h"

namespace dulm {

/// The licences of the open-source software on the watch, which the watch sends when it is asked, and below them those of this application.
/// It says so when the watch is away, and asks again once it is back. Main thread.
class BXEOssLicensesViewController : public FUEWebViewController, public BXRDataItemListener, public BXRConnectionListener {
public:
    explicit BXEOssLicensesViewController(const Dictionary& entry = {});
    void showOpenSourceLicenses();

    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override;
    void onPeerConnected() override { showOpenSourceLicenses(); }
    void onPeerDisconnected() override { showOpenSourceLicenses(); }

private:
    void showPage(const std::string& content);
    void showThatTheyDontCome();
    void renderLicensesOfWatch(const BXRDataItemInternal& item);

    PendingCall patience_;  // with a watch that doesn't answer
    bool isComplete_ = false;
};

}  // namespace dulm
