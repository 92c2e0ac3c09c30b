/*
 * Builds the rows that stand in for content that failed to load, and lays out their view. The
 * row's constructors and factories choose the title from an error and decide whether there is a
 * button text. The view computes one vertical stack of frames from a row and a width, and uses
 * that stack both to answer for its height and to place its subviews, so the two agree as long as
 * the width is the same. A tap goes from the button to the row's handler, or to its delegate when
 * it has no handler.
 */
#include "ui/kit/rows/error_row.h"

#include "platform/url/doubtful_date.h"
#include "platform/url/url_error.h"

namespace dulm {

constexpr double errorMargin = 25;  // above everything, and below the texts
constexpr double gapBelowErrorImage = 15, gapAboveErrorDetail = 5;
constexpr double errorDividerInset = 10, errorDividerHeight = 1, errorButtonHeight = 60;

FUEErrorContentViewObject::FUEErrorContentViewObject(std::string title, std::string detailText)
    : FUETextContentViewObject(std::move(title)), detailText(std::move(detailText)) {}

// The button text is set even when the delegate is empty or already gone. That alone shows no
// button, because hasButton also needs a handler or a living delegate.
FUEErrorContentViewObject::FUEErrorContentViewObject(std::string title, std::string detailText, Delegate delegate)
    : FUEErrorContentViewObject(std::move(title), std::move(detailText)) {
    buttonTitle = FUEContentViewsResources::contentViewsTryAgainButtonString();
    this->delegate = std::move(delegate);
}

// Goes through the delegate constructor with an empty delegate just to get the button text. The
// handler is then what makes hasButton true, so an empty handler gives a row without a button.
FUEErrorContentViewObject::FUEErrorContentViewObject(std::string title, Handler tryAgainHandler)
    : FUEErrorContentViewObject(std::move(title), "", Delegate()) {
    errorHandler = std::move(tryAgainHandler);
}

// Only the two codes for a missing or lost connection count as offline. Every other code, a
// timeout for example, gets the server text after it has passed through unlessDateIsWrong.
static std::string titleForNetworkError(const NSError& error) {
    const int64_t code = urlErrorCode(error);
    const bool offline = code == NSURLErrorNotConnectedToInternet || code == NSURLErrorNetworkConnectionLost;
    return offline ? FUEContentViewsResources::contentViewsNoNetworkString()
                   : unlessDateIsWrong(FUEContentViewsResources::contentViewsNoServerButtonString());
}

// Only a title is passed on, so buttonTitle stays empty and the row has no button until a caller
// sets both a button text and somebody to tell.
std::shared_ptr<FUEErrorContentViewObject> FUEErrorContentViewObject::objectWithNetworkError(const NSError& error) {
    return make<FUEErrorContentViewObject>(titleForNetworkError(error));
}

std::shared_ptr<FUEErrorContentViewObject> FUEErrorContentViewObject::objectWithError(const NSError& error, Handler tryAgainHandler) {
    // Codes have a meaning only within their domain, so the domain is compared first. Code -1009
    // is offline in NSURLErrorDomain, but gets the default text in another domain.
    const auto title =
        error.domain() == NSURLErrorDomain ? titleForNetworkError(error) : FUEContentViewsResources::contentViewsDefaultErrorString();
    return make<FUEErrorContentViewObject>(title, std::move(tryAgainHandler));
}

ContentViewClass FUEErrorContentViewObject::contentViewClass() const { return ContentViewClass::of<FUEErrorContentView>(); }

void FUEErrorContentView::didMake() {
    FUETextContentView::didMake();
    const auto& resources = FUEResources::sharedInstance();
    textLabel()->setTextAlignment(NSTextAlignmentCenter);
    detailTextLabel()->setTextAlignment(NSTextAlignmentCenter);

    actionButton_->setTitleColor(resources.actionColor(), UIControlStateNormal);
    actionButton_->setTitleColor(resources.darkTextColor(), UIControlStateHighlighted);
    // The highlight picture is made for the same height that stackForObject gives the button, so a
    // change of errorButtonHeight reaches both.
    actionButton_->setBackgroundImage(resources.highlightedBackgroundForHeight(errorButtonHeight), UIControlStateHighlighted);
    actionButton_->setBackgroundColor(UIColor::whiteColor());
    actionButton_->titleLabel()->setFont(FUETypography::fenlixLightWithSize(18));
    actionButton_->addTarget({this, &FUEErrorContentView::didTapButton}, UIControlEventTouchUpInside);
    addSubview(actionButton_);

    divider_->setBackgroundColor(UIColor::whiteColor());
    if (const auto pattern = resources.cellDividerImage()) {
        // The divider starts at the pattern's size and the line fills it. The flexible width then
        // lets the line follow when layoutSubviews stretches the divider to the row's width.
        divider_->setFrame({{}, pattern->size()});
        const auto line = make<UIView>(divider_->bounds());
        line->setBackgroundColor(UIColor::colorWithPatternImage(pattern));
        line->autoresizingMask = UIViewAutoresizingFlexibleWidth;
        divider_->addSubview(line);
    }
    addSubview(divider_);
}

// An object of another class has no detail here, and its empty text keeps the detail out of the
// stack.
LabelText FUEErrorContentView::detailTextFromObject(const NSObject& object) const {
    const auto* error = dynamic_cast<const FUEErrorContentViewObject*>(&object);
    return error ? error->detailText : "";
}

void FUEErrorContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUETextContentView::updateViewWithObject(object);
    const auto error = objectAs<FUEErrorContentViewObject>();
    // Picture and button text are set on every update, also to nothing, so that a reused view
    // doesn't keep those of the row before.
    imageView()->setImage(error ? error->errorImage : nullptr);
    actionButton_->setTitle(error && error->hasButton() ? std::optional(error->buttonTitle) : std::nullopt, UIControlStateNormal);
}

void FUEErrorContentView::didTapButton() {
    const auto error = objectAs<FUEErrorContentViewObject>();
    // Asked again at the tap, because the delegate is held weakly and may have gone since the
    // button was laid out.
    if (!error || !error->hasButton()) return;
    // The handler is copied first, so it stays alive while it runs even if it replaces
    // errorHandler on the row. Without one, hasButton has just found the delegate alive, which is
    // what the unchecked lock relies on.
    if (const auto handler = error->errorHandler)
        handler();
    else
        error->delegate.lock()->tryAgainButtonWasTappedForObject(*error);
}

FUEErrorContentView::Stack FUEErrorContentView::stackForObject(const NSObject& object, double width) const {
    const auto* error = dynamic_cast<const FUEErrorContentViewObject*>(&object);
    // Only x and width of this rectangle are used, since its height starts at 0. With a padding of
    // 15 on both sides, a width of 320 leaves 290 for the text.
    const CGRect text = CGRect(0, 0, width, 0).insetBy(paddingFromObject(object)).insetBy(textInsetsFromObject(object));
    const double titleHeight = heightOfString(textFromObject(object), textRulesFromObject(object), text.width);
    const double detailHeight = heightOfString(detailTextFromObject(object), detailTextRulesFromObject(object), text.width);

    Stack stack;
    // Each call puts a frame at the current end of the stack and moves the end past it and its
    // gap, so the order of the calls is the order on screen. With a picture 36 high and two texts
    // of 17, the tops are 25, 76 and 98, the divider is at 140, the button at 141, and the height
    // is 201.
    const auto add = [&](double x, CGSize size, double gapBelow) {
        const CGRect frame({x, stack.height}, size);
        stack.height += size.height + gapBelow;
        return frame;
    };
    const auto image = error ? error->errorImage : nullptr;
    const bool tellsSomething = image || titleHeight > 0 || detailHeight > 0;
    // The top margin is there only for a picture or a text. A row with nothing but a button is
    // exactly as high as the button.
    if (tellsSomething) stack.height = errorMargin;
    if (image) stack.image = add(std::floor((width - image->size().width) / 2), image->size(), gapBelowErrorImage);
    // The gap depends on what follows: 5 before a detail, otherwise the full margin, so the bottom
    // margin is counted once.
    if (titleHeight > 0) stack.title = add(text.x, {text.width, titleHeight}, detailHeight > 0 ? gapAboveErrorDetail : errorMargin);
    if (detailHeight > 0) stack.detail = add(text.x, {text.width, detailHeight}, errorMargin);
    if (!error || !error->hasButton()) return stack;
    // The divider needs something above it to separate from the button.
    if (tellsSomething) stack.divider = add(errorDividerInset, {width - 2 * errorDividerInset, errorDividerHeight}, 0);
    stack.button = add(0, {width, errorButtonHeight}, 0);
    return stack;
}

std::optional<double> FUEErrorContentView::heightForObject(const NSObject& object, double width) const {
    return stackForObject(object, width).height;
}

void FUEErrorContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    // A view without a frame is hidden and keeps its old frame. The same call shows it again when
    // a later row needs it.
    const auto place = [](UIView& view, const std::optional<CGRect>& frame) {
        view.setHidden(!frame);
        if (frame) view.setFrame(*frame);
    };
    // This runs after the base class's layout, so these frames and hidden states are the ones that
    // remain for the picture and both labels.
    const Stack stack = stackForObject(shownObject(), bounds().width);
    place(*imageView(), stack.image);
    place(*textLabel(), stack.title);
    place(*detailTextLabel(), stack.detail);
    place(*divider_, stack.divider);
    place(*actionButton_, stack.button);
}

}  // namespace dulm
