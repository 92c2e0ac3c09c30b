#pragma once
#include "ui/kit/core/activity_indicator.h"
#include "ui/kit/rows/content_view.h"
#include "ui/kit/table_model/cell_factory.h"

namespace dulm {

/// A row that stands for what is still being loaded. Main thread.
class FUELoadingContentViewObject : public FUEBaseContentViewObject, public CellObject, public UIAccessibility {
public:
    static std::shared_ptr<FUELoadingContentViewObject> loadingContentViewObject() { return make<FUELoadingContentViewObject>(); }
    ContentViewClass contentViewClass() const override;
    CellClass cellClass() const override;  // in a table: a card cell
    UIEdgeInsets padding{32, 0, 32, 0};
};

/// A spinner in the middle, which runs unless the view is hidden. It can't be selected or highlighted.
class FUELoadingContentView : public FUEBaseContentView {
public:
    static constexpr const char* automationIdentifier = "FUELoadingContentViewAutomationIdentifier";
    explicit FUELoadingContentView(const CGRect& frame = {});
    const std::shared_ptr<BWLActivityIndicator>& activityIndicatorView() const { return activityIndicatorView_; }

    std::optional<double> heightForObject(const NSObject& object, double width) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override {}
    void setSelected(bool) override {}
    void setHighlighted(bool) override {}
    void setHidden(bool hidden) override;
    void layoutSubviews() override;

private:
    const std::shared_ptr<BWLActivityIndicator> activityIndicatorView_ = make<BWLActivityIndicator>();
};

}  // namespace dulm
