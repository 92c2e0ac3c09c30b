#pragma once
#include "feedback/screens/report_summary.h"
#include "platform/ui/text/text_view.h"
#include "ui/kit/header/moves_header.h"
#include "ui/kit/state_navigation/screen.h"

namespace dulm {

/// A log or an attachment, to be read; the older preview's. Main thread.
class FKBinaryDataViewController : public UIViewController, public UITextViewDelegate, public FUEUIViewController {
public:
    explicit FKBinaryDataViewController(const ReportPage& page);

    std::string binaryData;
    UIStatusBarStyle statusBarStyle = UIStatusBarStyleDefault;

    void loadView() override;
    void viewWillAppear(bool animated) override;
    UIStatusBarStyle preferredStatusBarStyle() const override { return statusBarStyle; }

protected:
    const std::shared_ptr<UITextView> textView_ = make<UITextView>();
};

/// The same in the kit's newer looks, under a header that follows it.
class FBKBinaryDataViewController : public MovesFlexibleHeader<FKBinaryDataViewController> {
public:
    using MovesFlexibleHeader::MovesFlexibleHeader;
    void viewDidLoad() override;
};

}  // namespace dulm
