/*
 * Declares the preview screen of a report and the delegate through which it tells its owner how
 * the preview ended. The screen builds its rows when its view loads, and its list callbacks all
 * ask opensPage how to treat a row.
 */
#pragma once
#include "feedback/screens/report_controller.h"
#include "feedback/screens/report_summary.h"

namespace dulm {

class FBKFeedbackPreviewViewControllerDelegate {
public:
    virtual ~FBKFeedbackPreviewViewControllerDelegate() = default;
    // Comes after the report has been passed to the uploader, which does not mean that the upload
    // has finished.
    virtual void previewViewControllerDidSendFeedbackReport(UIViewController& preview, FKFeedbackReport& report) = 0;
    virtual void previewViewControllerDidCancelFeedback(UIViewController& preview) = 0;
};

/// Shows a report as it will be sent, and sends it. The log and the attachments open on pages of their own. Main thread.
class FBKFeedbackPreviewViewController : public FBKReportViewController {
public:
    using FBKReportViewController::FBKReportViewController;
    // Weak, so the preview does not keep its owner alive; both buttons check that it still exists.
    std::weak_ptr<FBKFeedbackPreviewViewControllerDelegate> delegate;

    void viewDidLoad() override;

private:
    using Rows = BWLCollectionViewModel::SectionedArray;
    // Not const, because it also sets systemLogCellObject_ when the report includes system data.
    std::shared_ptr<BWLCollectionViewModel> createTableViewModel();
    Rows contentViewObjectsForApplicationSpecificData() const;
    template <class Row = FUETextContentViewObject>
    std::shared_ptr<Row> objectWithTitle(const std::string& title, const std::string& subtitle = "") const;
    bool opensPage(const NSIndexPath& path) const;

    BWLCollectionViewCellAccessoryType collectionViewAccessoryType(UICollectionView&, const NSIndexPath& path) override;
    BWLCollectionViewInkTouchStyle collectionViewInkTouchStyle(UICollectionView&, const NSIndexPath& path) override;
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;
    void didTapSendButton();
    void didTapCancelButton();

    // Null as long as no log row has been made. The list holds the same object, which makes
    // comparison by pointer work.
    std::shared_ptr<FUETextContentViewObject> systemLogCellObject_;
};

}  // namespace dulm
