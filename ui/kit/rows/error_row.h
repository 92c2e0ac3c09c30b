#pragma once
#include "platform/ui/button.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

class FUEErrorContentViewObject;

class FUEErrorContentViewObjectDelegate {
public:
    virtual ~FUEErrorContentViewObjectDelegate() = default;
    virtual void tryAgainButtonWasTappedForObject(FUEErrorContentViewObject& object) = 0;
};

/// A row in the place of what couldn't be loaded: a picture, a title, an explanation and a button, each where there is one. The button
/// shows when it has a title and somebody to tell. Main thread.
class FUEErrorContentViewObject : public FUETextContentViewObject {
public:
    using Handler = std::function<void()>;
    using Delegate = std::weak_ptr<FUEErrorContentViewObjectDelegate>;

    // All come with the usual picture, and those that are given somebody to tell with a button to try again.
    explicit FUEErrorContentViewObject(std::string title = "", std::string detailText = "");
    FUEErrorContentViewObject(std::string title, std::string detailText, Delegate delegate);
    FUEErrorContentViewObject(std::string title, Handler tryAgainHandler);
    static std::shared_ptr<FUEErrorContentViewObject> objectWithNetworkError(const NSError& error);
    static std::shared_ptr<FUEErrorContentViewObject> objectWithError(const NSError& error, Handler tryAgainHandler);
    ContentViewClass contentViewClass() const override;

    std::string detailText;  // not the subtitle
    std::shared_ptr<UIImage> errorImage = FUEContentViewsResources::contentViewsErrorImage();
    Handler errorHandler;
    Delegate delegate;  // told when there is no handler
    std::string buttonTitle;

    bool hasButton() const { return !buttonTitle.empty() && (errorHandler || !delegate.expired()); }
};

class FUEErrorContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    const std::shared_ptr<UIButton>& actionButton() const { return actionButton_; }
    const std::shared_ptr<UIView>& divider() const { return divider_; }

    UIFont textFont() const override { return FUETypography::fenlixMediumWithSize(14); }
    UIFont detailTextFont() const override { return FUETypography::fenlixRegularWithSize(14); }
    int64_t numberOfTextLines() const override { return 0; }
    int64_t numberOfDetailTextLines() const override { return 0; }
    LabelText detailTextFromObject(const NSObject& object) const override;

    std::optional<double> heightForObject(const NSObject& object, double width) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void layoutSubviews() override;
    bool isAccessibilityElement() const override { return false; }  // its labels and its button are

protected:
    void didMake() override;

private:
    struct Stack {
        std::optional<CGRect> image, title, detail, divider, button;  // none: hidden
        double height = 0;
    };
    Stack stackForObject(const NSObject& object, double width) const;
    void didTapButton();

    const std::shared_ptr<UIButton> actionButton_ = make<UIButton>();
    const std::shared_ptr<UIView> divider_ = make<UIView>();
};

}  // namespace dulm
