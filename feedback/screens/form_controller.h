#pragma once
#include "feedback/screens/choices.h"
#include "feedback/screens/preview_controller.h"
#include "ui/kit/controls/multiline_text_field_row.h"

namespace dulm {

class FBKFeedbackViewController;

/// Whoever opens the form. To the last two it answers true when it takes the form off the screen itself.
class FBKFeedbackViewControllerDelegate {
public:
    virtual ~FBKFeedbackViewControllerDelegate() = default;
    virtual void userSelectedOptionsFromViewController(FBKFeedbackViewController&, FKFeedbackReport&) {}  // the report may still be changed
    virtual void viewControllerWillPreviewFeedbackReport(FBKFeedbackViewController&, FKFeedbackReport&) {}
    virtual bool viewControllerDidSendFeedbackReport(UIViewController& /*formOrPreview*/, FKFeedbackReport&) { return false; }
    virtual bool viewControllerDidCancelFeedbackReport(FBKFeedbackViewController&) { return false; }
};

/// Is asked before a form takes itself off the screen.
class FKFeedbackServiceDelegate {
public:
    virtual ~FKFeedbackServiceDelegate() = default;
    virtual bool viewControllerShouldDismissFeedbackFlow(UIViewController& /*formOrPreview*/) { return true; }
};

/// The screen on which the user writes feedback and chooses what goes with it. It belongs in a navigation controller. The report is
/// changed only at Preview and Send; the upload goes on after the form has gone. Main thread.
class FBKFeedbackViewController : public FBKReportViewController,
                                  public FBKFeedbackPreviewViewControllerDelegate,
                                  public FUEMultilineTextFieldDelegate {
public:
    explicit FBKFeedbackViewController(std::shared_ptr<FKFeedbackReport> report = make<FKFeedbackReport>(),
                                       std::shared_ptr<FKFeedbackReportUploader> uploader = make<FKFeedbackReportUploader>());

    std::weak_ptr<FBKFeedbackViewControllerDelegate> delegate;
    std::weak_ptr<FKFeedbackServiceDelegate> serviceDelegate;

    // Before the view loads.
    bool shouldShowSendButton = true;
    bool requireFeedbackText = false;  // the buttons wait for it
    void setProductSpecificOptions(std::vector<FeedbackOption> options) { choices_.setProductSpecificOptions(std::move(options)); }
    std::vector<std::shared_ptr<FBKCustomActionContentViewObject>> customActions;

    const std::shared_ptr<FKFeedbackReport>& feedbackReportToSend();
    bool dismissSelf();  // false when it has nowhere to go back to

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    bool accessibilityPerformEscape() override { return userDidRequestCancelSendFeedback(); }

private:
    std::shared_ptr<BWLCollectionViewModel> createTableViewModel();
    std::shared_ptr<FBKDoubleButtonFooterView> newFooter();
    void updateButtons(FBKDoubleButtonFooterView& footer) const;
    std::optional<size_t> indexInNavigationStack() const;

    std::optional<BWLCollectionViewCellDividerStyle> collectionViewCellDividerStyleForSection(UICollectionView&, size_t section) override;
    BWLCollectionViewCellAccessoryType collectionViewAccessoryType(UICollectionView&, const NSIndexPath& path) override;
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;
    void scrollViewWillBeginDragging(UIScrollView&) override;
    void textViewDidBeginEditing(UITextView& textView) override;
    void textViewDidEndEditing(UITextView& textView) override { textView.setInputAccessoryView(nullptr); }
    void textViewDidChange(UITextView& textView) override;
    void textFieldContentSizeChanged(UITextView&, CGSize) override { collectionViewLayout()->invalidateLayout(); }

    void didTapPreviewButton();
    void didTapSendButton();
    void didSendFeedbackReport(UIViewController& formOrPreview);
    bool userDidRequestCancelSendFeedback();
    bool cancelSendFeedback();
    void previewViewControllerDidSendFeedbackReport(UIViewController& preview, FKFeedbackReport&) override {
        didSendFeedbackReport(preview);
    }
    void previewViewControllerDidCancelFeedback(UIViewController&) override { userDidRequestCancelSendFeedback(); }

    FeedbackChoices choices_;
    const std::shared_ptr<FUEMultilineTextFieldContentViewObject> textInput_ = make<FUEMultilineTextFieldContentViewObject>();
};

}  // namespace dulm
