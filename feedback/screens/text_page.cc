/*
 * Shows a text to be read and not edited. The base class makes the text view its whole view and
 * fills in binaryData each time the page is about to appear, so changes made before then are
 * shown; the derived class replaces the insets after loading and lets the header track the
 * scrolling.
 */
#include "feedback/screens/text_page.h"

#include "ui/kit/core/typography.h"

namespace dulm {

FKBinaryDataViewController::FKBinaryDataViewController(const ReportPage& page) : binaryData(page.text) {
    navigationItem()->title = page.title;
}

void FKBinaryDataViewController::loadView() {
    textView_->setContentInset({.top = 10, .left = 4, .bottom = 10, .right = 4});
    textView_->setEditable(false);
    textView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    setView(textView_);
}

void FKBinaryDataViewController::viewWillAppear(bool animated) {
    UIViewController::viewWillAppear(animated);
    textView_->setText(binaryData);
}

void FBKBinaryDataViewController::viewDidLoad() {
    textView_->setFont(FUETypography::captionFont());
    textView_->setContentInset({.top = 8, .left = 16, .bottom = 8, .right = 16});
    textView_->setDelegate(weak(this));
    fue_headerConfig(*this).trackingScrollView = textView_;
}

}  // namespace dulm
