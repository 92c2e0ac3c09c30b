#pragma once
#include "ui/kit/web/web_view_controller.h"
#include "watch_link/data/data_service.h"

namespace dulm {

/// The licences of the open-source software on the watch, which the watch sends when it is asked, and below them those of this application.
/// Main thread.
class BXEOssLicensesViewController : public FUEWebViewController, public BXRDataItemListener {
public:
    explicit BXEOssLicensesViewController(const Dictionary& entry = {});
    void showOpenSourceLicenses();

    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override;

private:
    void showMessage(const std::string& message);
    void renderLicensesOfWatch(const BXRDataItemInternal& item);
};

}  // namespace dulm
