#include "ui/kit/dialogs/messages/hud_message_view.h"

#include "platform/base/format.h"
#include "platform/ui/constraints/layout_constraint.h"
#include "platform/ui/window.h"
#include "ui/kit/core/button.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

constexpr double hudSideMargin = 24, hudTopMargin = 18, hudTitlePadding = 8, hudButtonPadding = 5;
constexpr double hudLeastHeight = 48, hudStackedButtonHeight = 48, hudLargestImage = 24;
constexpr int64_t hudFirstButtonTag = 20000, hudSeparatorTag = 10000;

void FUEHUDMessageView::dismissWithAction(const FUEHUDMessageAction* action, bool userInitiated) {
    if (const auto handler = std::exchange(dismissalHandler_, nullptr)) handler(userInitiated, action);
}

static double hudSeparatorHeight() { return UIScreen::mainScreen().scale() > 1 ? 0.5 : 1; }

static void addConstrainedSubview(UIView& view, const std::shared_ptr<UIView>& subview) {
    subview->setTranslatesAutoresizingMaskIntoConstraints(false);
    view.addSubview(subview);
}

static void addHUDConstraints(UIView& holder, const std::vector<const char*>& formats,
                              const std::map<std::string, std::shared_ptr<UIView>>& views) {
    const std::map<std::string, double> metrics{
        {"side", hudSideMargin},    {"top", hudTopMargin},           {"padding", hudTitlePadding},      {"between", hudButtonPadding},
        {"image", hudLargestImage}, {"row", hudStackedButtonHeight}, {"hairline", hudSeparatorHeight()}};
    for (const char* format : formats) holder.addConstraints(NSLayoutConstraint::constraintsWithVisualFormat(format, 0, metrics, views));
}

void FUEHUDMessageViewDefault::didMake() {
    FUEHUDMessageView::didMake();
    layer()->setShadowColor(hudShadowColor());
    layer()->setShadowOpacity(0.24F);
    layer()->setShadowOffset({0, 1});
    layer()->setShadowRadius(1);
    containerView_->setBackgroundColor(message()->backgroundColor);
    containerView_->setClipsToBounds(true);
    containerView_->addTarget({this, [this] { dismissWithAction(nullptr, true); }}, UIControlEventTouchUpInside);
    contentView_->setUserInteractionEnabled(false);
    addConstrainedSubview(*this, containerView_);
    addConstrainedSubview(*containerView_, contentView_);
    addConstrainedSubview(*containerView_, buttonView_);
    setUpLabel();
    constrainContainer();
    constrainContent();
    addButtons();
}

void FUEHUDMessageViewDefault::setUpLabel() {
    NSAttributedString text(message()->text, {.font = hudTextFont(), .foregroundColor = hudTextColor()});
    for (const NSRange range : message()->boldRanges) text.changeAttributes(range, [](auto& look) { look.font = hudTextFontBold(); });
    label_->setAttributedText(text);
    label_->setTextAlignment(FUEIsRTLLayout() ? NSTextAlignmentRight : NSTextAlignmentLeft);
    label_->setLineBreakMode(NSLineBreakByTruncatingTail);
    label_->setNumberOfLines(0);
    label_->setAccessibilityTraits(UIAccessibilityTraitButton);
    label_->setAccessibilityIdentifier(FUEHUDMessageTitleAutomationIdentifier);
    label_->setAccessibilityHint(hudMessageViewTitleA11yHint());
    label_->setAccessibilityLabel(message()->voiceNotificationText());
    addConstrainedSubview(*contentView_, label_);
}

void FUEHUDMessageViewDefault::constrainContainer() {
    std::vector formats{"H:|[container]|", "V:|[container]|"};
    if (message()->actions.empty())
        formats.insert(formats.end(), {"H:|-(side)-[content]-(side)-|", "V:|-(top)-[content]-(top)-|"});
    else if (usesVerticalButtonLayout())
        formats.insert(formats.end(), {"H:|-(side)-[content]-(side)-|", "V:|-(top)-[content]-(top)-[buttons]|", "H:|[buttons]|"});
    else
        formats.insert(formats.end(),
                       {"H:|-(side)-[content]-(padding)-[buttons]-(side)-|", "V:|-(top)-[content]-(top)-|", "V:|[buttons]|"});
    addHUDConstraints(*this, formats, {{"container", containerView_}, {"content", contentView_}, {"buttons", buttonView_}});
}

void FUEHUDMessageViewDefault::constrainContent() {
    if (!imageView_) return addHUDConstraints(*this, {"V:|[label]|", "H:|[label]|"}, {{"label", label_}});
    addConstrainedSubview(*contentView_, imageView_);
    addHUDConstraints(*this, {"V:|[label]|", "V:[picture(<=image)]", "H:|[picture(<=image)]-(padding)-[label]|"},
                      {{"label", label_}, {"picture", imageView_}});
    addConstraint(make<NSLayoutConstraint>(imageView_.get(), NSLayoutAttributeCenterY, NSLayoutRelationEqual, contentView_.get(),
                                           NSLayoutAttributeCenterY));
}

std::shared_ptr<UIButton> FUEHUDMessageViewDefault::makeButton(size_t index) {
    const FUEHUDMessageAction& action = message()->actions[index];
    const auto button = BWLButton::flatButton();
    button->tag = hudFirstButtonTag + int64_t(index);
    button->inkView()->setClipsRippleToBounds(false);
    button->inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    const auto titleIn = [&](const UIColor& color) {
        return NSAttributedString(action.title, {.font = hudButtonFont(), .foregroundColor = color});
    };
    button->setAttributedTitle(titleIn(message()->buttonTextColor.value_or(hudButtonTextColor())), UIControlStateNormal);
    button->setAttributedTitle(titleIn(message()->highlightedButtonTextColor.value_or(hudButtonTextColorHighlighted())),
                               UIControlStateHighlighted);
    button->setContentHorizontalAlignment(usesVerticalButtonLayout() ? UIControlContentHorizontalAlignmentCenter
                                                                     : UIControlContentHorizontalAlignmentRight);
    button->setContentEdgeInsets({0, hudButtonPadding, 0, hudButtonPadding});
    const std::string& identifier = action.accessibilityIdentifier;
    button->setAccessibilityIdentifier(identifier.empty() ? format("%@_%lu", FUEHUDMessageButtonPrefix, index) : identifier);
    button->setContentCompressionResistancePriority(UILayoutPriorityRequired - 1,
                                                    UILayoutConstraintAxisHorizontal);  // the screen's edge wins
    button->setContentHuggingPriority(UILayoutPriorityDefaultHigh, UILayoutConstraintAxisHorizontal);
    button->addTarget({this, [this, index] { dismissWithAction(&message()->actions[index], true); }}, UIControlEventTouchUpInside);
    return button;
}

void FUEHUDMessageViewDefault::addButtons() {
    const bool stacks = usesVerticalButtonLayout();
    Elements elements{label_};
    std::shared_ptr<UIView> previous;
    for (size_t i = 0; i < message()->actions.size(); ++i) {
        const auto button = makeButton(i);
        addConstrainedSubview(*buttonView_, button);
        if (stacks) {
            const auto separator = make<UIView>();
            separator->tag = hudSeparatorTag;
            separator->setBackgroundColor(hudSeparatorColor());
            addConstrainedSubview(*buttonView_, separator);
            addHUDConstraints(*this,
                              {"H:|[separator]|", "H:|[button]|", "V:[separator(hairline)][button(row)]",
                               previous ? "V:[previous][separator]" : "V:|[separator]"},
                              {{"separator", separator}, {"button", button}, {"previous", previous}});
        } else {
            addHUDConstraints(*this, {"V:|[button]|", previous ? "H:[previous]-(between)-[button]" : "H:|[button]"},
                              {{"button", button}, {"previous", previous}});
        }
        elements.push_back(button);
        previous = button;
    }
    if (previous) addHUDConstraints(*this, {stacks ? "V:[last]|" : "H:[last]|"}, {{"last", previous}});
    setAccessibilityElements(std::move(elements));
}

double FUEHUDMessageViewDefault::maximumWidth() const { return FUEIsPad() ? 568 : 320; }

CGSize FUEHUDMessageViewDefault::intrinsicContentSize() const {
    const double image = imageView_ ? std::min(imageView_->intrinsicContentSize().height, hudLargestImage) : 0;
    const double rows =
        usesVerticalButtonLayout() ? double(message()->actions.size()) * (hudStackedButtonHeight + hudSeparatorHeight()) : 0;
    return {UIViewNoIntrinsicMetric,
            std::max(hudLeastHeight, 2 * hudTopMargin + std::max(label_->intrinsicContentSize().height, image) + rows)};
}

void FUEHUDMessageViewDefault::layoutSubviews() {
    FUEHUDMessageView::layoutSubviews();
    layer()->setShadowPath(UIBezierPath::bezierPathWithRect(bounds()));
}

}  // namespace dulm
