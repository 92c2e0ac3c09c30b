/*
 * Shows rows with a title, a detail under it and a picture before them, and works out how high
 * such a row must be. A row object carries the texts and looks; the view asks its `...FromObject`
 * hooks, which take the object's answer or fall back on the class's. `didMake` creates the labels,
 * `updateViewWithObject` fills them, and `layoutSubviews` measures what they hold and places them,
 * mirrored for right-to-left where wanted. Heights are computed from the object alone, with the
 * same hooks, paddings and gaps as the layout, so a change to one side has to be made on the
 * other, too. `prepareForReuse` empties the view between two objects.
 */
#include "ui/kit/rows/text_row.h"

#include "platform/base/format.h"
#include "platform/ui/collection/collection_view.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/rows/cards/card_cell.h"
#include "ui/kit/table_model/spoken_row.h"

namespace dulm {

// ---- The object

FUETextContentViewObject::FUETextContentViewObject(std::string title, std::string subtitle, std::shared_ptr<UIImage> image,
                                                   uint64_t accessibilityTraits)
    : SubtitleCellObject(std::move(title), std::move(subtitle), std::move(image)) {
    // The view asks its object whether it is an accessibility element, so this is what makes a
    // text row readable for a screen reader at all.
    setIsAccessibilityElement(true);
    setAccessibilityTraits(accessibilityTraits);
}

ContentViewClass FUETextContentViewObject::contentViewClass() const { return ContentViewClass::of<FUETextContentView>(); }

CellClass FUETextContentViewObject::cellClass() const { return CellClass::of<FUECardTableViewCell>(); }

/// Null when the object names a class that is no text row.
static const FUETextContentView* textViewClassOf(const FUEContentViewObject& object) {
    // `spokesman()` answers for the view class, so the object can ask the class's hooks without
    // having a view of its own on screen.
    return dynamic_cast<const FUETextContentView*>(&object.contentViewClass().spokesman());
}

UIEdgeInsets FUETextContentViewObject::padding() const {
    // A padding given to the object wins, then the view class's. The plain `padding()` hook is
    // asked here and not `paddingFromObject`, which would call this method again.
    if (padding_) return *padding_;
    const auto* viewClass = textViewClassOf(*this);
    return viewClass ? viewClass->padding() : UIEdgeInsets();
}

void FUETextContentViewObject::setAccessibleTextColorsForBackgroundColor(const std::optional<UIColor>& color) {
    const auto* viewClass = textViewClassOf(*this);
    // Without a background there is nothing to contrast with, and without a text view class there
    // are no fonts to go by; both colours then stay as they are.
    if (!color || !viewClass) return;
    // The alpha of the colour in place is handed on, 1 if there is none. The font goes along as
    // well, taken from the hook, so that a font set on this object counts before the class's.
    textColor = BWLColorGroup::textColorOnColor(*color, textColor ? textColor->alpha() : 1, viewClass->textFontFromObject(*this));
    detailTextColor =
        BWLColorGroup::textColorOnColor(*color, detailTextColor ? detailTextColor->alpha() : 1, viewClass->detailTextFontFromObject(*this));
}

std::string FUETextContentViewObject::description() const {
    return format("%@ {\n  title: \"%@\",\n  subtitle: \"%@\",\n}", NSObject::description(), FUEMultilineDescription(title),
                  FUEMultilineDescription(subtitle));
}

void FUETextContentViewLabel::setText(const std::string& text) {
    // The comparison has to come before the base call, after which old and new text would be the
    // same. An unchanged text costs no layout, and a label that is in no view yet has nobody to
    // tell.
    if (text != this->text() && superviewOrNull()) superviewOrNull()->setNeedsLayout();
    UILabel::setText(text);
}

// ---- What an object says

static const FUETextContentViewObject* asTextObject(const NSObject& object) {
    return dynamic_cast<const FUETextContentViewObject*>(&object);
}

UIEdgeInsets FUETextContentView::paddingFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    // A text object falls back on the padding of the view class it names itself; for an object of
    // another class, this view's own padding holds.
    return text ? text->padding() : padding();
}

UIEdgeInsets FUETextContentView::textInsetsFromObject(const NSObject& object) const {
    const auto image = imageFromObject(object);
    // Without a picture, or with one of no width, the margin falls away too, and the text begins
    // right at the padding.
    if (!image || image->size().width <= 0) return {};
    const auto* text = asTextObject(object);
    // A picture 40 wide with the default margin of 10 moves the text 50 to the right. The inset is
    // on the left in right-to-left layouts as well, since mirroring swaps the finished frames
    // later.
    return {.left = image->size().width + (text ? text->imageMargin : FUETextContentViewObject::defaultImageMargin)};
}

double FUETextContentView::verticalDistanceBetweenLabelsFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    return text ? text->verticalDistanceBetweenLabels : verticalDistanceBetweenLabels();
}

std::shared_ptr<UIImage> FUETextContentView::imageFromObject(const NSObject& object) const { return imageOfCellObject(object); }
LabelText FUETextContentView::textFromObject(const NSObject& object) const { return titleOfCellObject(object); }
LabelText FUETextContentView::detailTextFromObject(const NSObject& object) const { return subtitleOfCellObject(object); }

UIFont FUETextContentView::textFontFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    return text && text->textFont ? *text->textFont : textFont();
}

UIFont FUETextContentView::detailTextFontFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    return text && text->detailTextFont ? *text->detailTextFont : detailTextFont();
}

int64_t FUETextContentView::numberOfTextLinesFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    // The sentinel -1 asks for the class's number. Zero can't serve for that, because it is a real
    // answer: as many lines as the text takes.
    return text && text->numberOfTextLines != text->linesOfViewClass ? text->numberOfTextLines : numberOfTextLines();
}

int64_t FUETextContentView::numberOfDetailTextLinesFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    return text && text->numberOfDetailTextLines != text->linesOfViewClass ? text->numberOfDetailTextLines : numberOfDetailTextLines();
}

UIControlContentVerticalAlignment FUETextContentView::contentVerticalAlignmentFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    return text ? text->contentVerticalAlignment : UIControlContentVerticalAlignmentCenter;
}

bool FUETextContentView::shouldLayoutForRTLSettingFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    return !text || text->shouldLayoutForRTL;
}

bool fue_isRowEnabled(const NSObject* row) {
    const auto* text = dynamic_cast<const FUETextContentViewObject*>(row);
    // A null row or one of another class fails the cast and counts as enabled.
    return !text || text->enabled;
}

bool FUETextContentView::enabledFromObject(const NSObject& object) const { return fue_isRowEnabled(&object); }

std::optional<UIColor> FUETextContentView::textColorFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    return text ? text->textColor : std::nullopt;
}

std::optional<UIColor> FUETextContentView::detailTextColorFromObject(const NSObject& object) const {
    const auto* text = asTextObject(object);
    return text ? text->detailTextColor : std::nullopt;
}

LabelRules FUETextContentView::textRulesFromObject(const NSObject& object) const {
    // The values go in the order of the fields of `LabelRules`. Font and line count may come from
    // the object, while line break mode and minimum size are the class's for all its rows.
    return {textFontFromObject(object), numberOfTextLinesFromObject(object), textLineBreakMode(), minimumTextFontSize()};
}

LabelRules FUETextContentView::detailTextRulesFromObject(const NSObject& object) const {
    return {detailTextFontFromObject(object), numberOfDetailTextLinesFromObject(object), detailTextLineBreakMode(),
            minimumDetailTextFontSize()};
}

// Thanks to the blank object the hooks can take a reference and be called at any time, even in
// `didMake`, before a first object has come.
const NSObject& FUETextContentView::shownObject() const { return object() ? *object() : shared<FUEBaseContentViewObject>(); }

// ---- Heights

double FUETextContentView::heightOfString(const LabelText& text, const LabelRules& rules, double width) {
    // Rounded up, so that the last line isn't cut: 17.2 points become 18.
    return measureText(text, rules, width).wholeHeight();
}

std::optional<double> FUETextContentView::heightForObject(const NSObject& object, double width) const {
    // The side padding is taken off the width here, the side insets in `textHeightForObject`. For
    // a width of 320 and a padding of 12 on each side, 296 are handed on; a left inset of 50 then
    // leaves 246 for the text.
    const UIEdgeInsets around = paddingFromObject(object), insets = textInsetsFromObject(object);
    return around.top + insets.top + textHeightForObject(object, width - around.left - around.right) + insets.bottom + around.bottom;
}

double FUETextContentView::textHeightForObject(const NSObject& object, double width) const {
    const UIEdgeInsets insets = textInsetsFromObject(object);
    const double room = width - insets.left - insets.right;
    const double text = heightOfString(textFromObject(object), textRulesFromObject(object), room);
    const double detail = heightOfString(detailTextFromObject(object), detailTextRulesFromObject(object), room);
    // The gap counts just when both texts show, as an empty one has height 0. `placeSubviews` goes
    // by the same rule; if they differed, the row would come out too high or too low.
    const double gap = text > 0 && detail > 0 ? verticalDistanceBetweenLabelsFromObject(object) : 0;
    const auto image = imageFromObject(object);
    // Picture and text stand side by side, so the higher one decides: texts of 20 and 16 with no
    // gap make 36, but a picture 40 high makes it 40.
    return std::max(text + gap + detail, image ? image->size().height : 0);
}

// ---- Filling

void FUETextContentView::didMake() {
    // The labels are made here and not in a constructor, because virtual calls from a constructor
    // wouldn't reach the overrides of a subclass, and `createTextLabel` and the rule hooks are
    // meant to be overridden.
    FUEBaseContentView::didMake();
    const auto& resources = FUEResources::sharedInstance();
    textLabel_ = createTextLabel();
    applyLabelRules(*textLabel_, textRulesFromObject(shownObject()));
    textLabel_->setMinimumScaleFactor(textMinimumScaleFactor());
    textLabel_->setTextColor(resources.darkTextColor());

    detailTextLabel_ = createDetailTextLabel();
    applyLabelRules(*detailTextLabel_, detailTextRulesFromObject(shownObject()));
    detailTextLabel_->setTextColor(resources.lightTextColor());

    for (const auto& label : {textLabel_, detailTextLabel_}) {
        label->setHighlightedTextColor(resources.highlightedTextColor());
        addSubview(label);
    }
    imageView_->setContentMode(UIViewContentModeCenter);
    addSubview(imageView_);
}

void FUETextContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUEBaseContentView::updateViewWithObject(object);
    // From here on the hooks get `shownObject()` and not the argument, so that a view without an
    // object is filled from the blank one.
    const NSObject& shown = shownObject();
    applyLabelRules(*textLabel_, textRulesFromObject(shown));
    applyLabelRules(*detailTextLabel_, detailTextRulesFromObject(shown));
    // An object without a colour leaves the label's as it is. `prepareForReuse` puts the default
    // colours back, so that the colour of the row before doesn't stay.
    if (const auto color = textColorFromObject(shown)) textLabel_->setTextColor(*color);
    if (const auto color = detailTextColorFromObject(shown)) detailTextLabel_->setTextColor(*color);
    setLabelText(*textLabel_, textFromObject(shown), textLabelIsAttributed());
    setLabelText(*detailTextLabel_, detailTextFromObject(shown), detailTextLabelIsAttributed());
    imageView_->setImage(imageFromObject(shown));
    if (const auto* text = asTextObject(shown)) setAccessibilityIdentifier(text->accessibilityIdentifier());
    // Kept in a member because `layoutSubviews` needs it later, when mirroring is decided.
    shouldLayoutForRTL_ = shouldLayoutForRTLSettingFromObject(shown);
    updateStyleWithEnabled(enabledFromObject(shown));
    // Frames, shrunken fonts and mirroring are all worked out in `layoutSubviews`, so new contents
    // need a new layout even at an unchanged size.
    setNeedsLayout();
}

void FUETextContentView::updateStyleWithEnabled(bool enabled) {
    setUserInteractionEnabled(enabled);
    setAccessibilityTrait(*this, UIAccessibilityTraitNotEnabled, !enabled);
    if (enabled) {
        // The member is cleared in the same step, so `transparentOverlay()` is null for an enabled
        // row; the temporary keeps the view alive until it has been removed.
        if (transparentOverlay_) std::exchange(transparentOverlay_, nullptr)->removeFromSuperview();
        return;
    }
    // Calling this again for a disabled row keeps the one overlay instead of stacking a second,
    // which would dim the row twice.
    if (!transparentOverlay_) {
        transparentOverlay_ = make<UIView>(bounds());
        transparentOverlay_->setBackgroundColor(FUEContentViewsResources::disabledOverlayBackgroundColor());
        addSubview(transparentOverlay_);
    }
    // Subviews added since the overlay was made would otherwise lie above it and not look dimmed.
    bringSubviewToFront(transparentOverlay_);
}

void FUETextContentView::prepareForReuse() {
    FUEBaseContentView::prepareForReuse();
    textLabel_->setTextColor(FUEResources::sharedInstance().darkTextColor());
    detailTextLabel_->setTextColor(FUEResources::sharedInstance().lightTextColor());
    imageView_->setImage(nullptr);
    // Texts, picture, colours and the disabled look are reset here; line counts and the other
    // label rules are not, as `updateViewWithObject` applies them anew for the next object.
    textLabel_->setText("");
    detailTextLabel_->setText("");
    updateStyleWithEnabled(true);
}

LabelText FUETextContentView::stringForTextLabel() const { return textInLabel(*textLabel_, textLabelIsAttributed()); }
LabelText FUETextContentView::stringForDetailTextLabel() const { return textInLabel(*detailTextLabel_, detailTextLabelIsAttributed()); }

// ---- Highlight

bool FUETextContentView::shouldTweakBackgroundColor(const std::optional<UIColor>& color) {
    // The tolerance takes up rounding in the alpha: 0.9995 still counts as opaque, 0.99 doesn't.
    // `setHighlighted` relies on this, since it restores the background with an alpha of exactly
    // 1.
    return color && color->getWhite() && std::abs(color->alpha() - 1) < 0.001;
}

bool FUETextContentView::isInCollectionViewCell() const {
    const UIView* above = superviewOrNull();
    for (int level = 0; level < 2 && above; ++level) {
        // Goes up before it looks, so the direct superview isn't tested, but the two views above
        // it are. That finds a cell whose content view holds this view, directly or with one view
        // between.
        above = above->superviewOrNull();
        if (dynamic_cast<const UICollectionViewCell*>(above)) return true;
    }
    return false;
}

void FUETextContentView::setHighlighted(bool highlighted) {
    FUEBaseContentView::setHighlighted(highlighted);
    if (!highlighted) {
        // Touches just the views that were cleared and empties the list, so a second call changes
        // nothing. A view that has lost its background meanwhile is skipped.
        for (UIView* view : std::exchange(clearedForHighlight_, {}))
            if (const auto color = view->backgroundColor()) view->setBackgroundColor(color->colorWithAlphaComponent(1));
        return;
    }
    if (!isInCollectionViewCell()) return;
    // So that the cell's own highlight shows through.
    for (UIView* view : std::initializer_list<UIView*>{textLabel_.get(), detailTextLabel_.get(), this}) {
        // A view cleared already has alpha 0 and fails this test, so highlighting twice doesn't
        // list it twice.
        if (!shouldTweakBackgroundColor(view->backgroundColor())) continue;
        view->setBackgroundColor(view->backgroundColor()->colorWithAlphaComponent(0));
        clearedForHighlight_.push_back(view);
    }
}

// ---- Layout

CGRect FUETextContentView::boundsForText() const {
    // Padding first, then the insets: bounds 320 wide with 12 on each side and a left inset of 50
    // give x 62 and width 246, the same width `heightForObject` measures with.
    return bounds().insetBy(paddingFromObject(shownObject())).insetBy(textInsetsFromObject(shownObject()));
}

/// The label's height. One that may shrink starts from its full size each time, so that it grows again when there is room; any other is
/// measured as it is, for a subclass may have restyled it.
static double fitLabel(UILabel& label, const LabelText& text, LabelRules rules, double width) {
    if (rules.minimumFontSize <= 0) rules.font = label.font();
    // The label's own line count is taken over the rule's, so that one changed directly on the
    // label is respected.
    rules.numberOfLines = int64_t(label.numberOfLines());
    const MeasuredText measured = measureText(text, rules, width);
    // Set even if nothing had to shrink, which is how a label shrunk before gets its full size
    // back.
    if (measured.actualFont) label.setFont(*measured.actualFont);
    return measured.wholeHeight();
}

void FUETextContentView::layoutSubviews() {
    FUEBaseContentView::layoutSubviews();
    const double width = boundsForText().width;
    // The texts are read back from the labels, not from the object, so a text set directly on a
    // label is measured as it shows. Both are measured before `place`, which may run inside an
    // animation.
    const double text = fitLabel(*textLabel_, stringForTextLabel(), textRulesFromObject(shownObject()), width);
    const double detail = fitLabel(*detailTextLabel_, stringForDetailTextLabel(), detailTextRulesFromObject(shownObject()), width);
    const auto place = [&] {
        placeSubviews(text, detail);
        mirrorIfExactly<FUETextContentView>();
    };
    // While the view's own resizing is animated, the subviews move along for the same duration;
    // otherwise they would jump to their final places at once.
    if (const auto resizing = layer()->animationForKey("bounds"))
        animateWithDuration(resizing->duration, place);
    else
        place();
}

void FUETextContentView::placeSubviews(double textHeight, double detailHeight) {
    const NSObject& shown = shownObject();
    const CGRect textArea = boundsForText(), imageArea = bounds().insetBy(paddingFromObject(shown));
    const CGSize imageSize = imageView_->image() ? imageView_->image()->size() : CGSize();
    const double gap = textHeight > 0 && detailHeight > 0 ? verticalDistanceBetweenLabelsFromObject(shown) : 0;

    const auto alignment = contentVerticalAlignmentFromObject(shown);
    // Either room is negative if the contents are higher than the area; centred ones then stick
    // out above and below.
    const double textRoom = textArea.height - (textHeight + gap + detailHeight), imageRoom = imageArea.height - imageSize.height;
    double textTop = textArea.y, imageTop = imageArea.y;
    if (alignment != UIControlContentVerticalAlignmentTop) {
        const bool atBottom = alignment == UIControlContentVerticalAlignmentBottom;
        // Every alignment but top and bottom is treated as centred. Half points go opposite ways:
        // 9 points of room push the text down by 5, and 5 points push the picture down by 2.
        textTop += atBottom ? textRoom : std::ceil(textRoom / 2);
        imageTop += atBottom ? imageRoom : std::floor(imageRoom / 2);
    }

    textLabel_->setFrame({textArea.x, textTop, textArea.width, textHeight});
    detailTextLabel_->setFrame({textArea.x, textTop + textHeight + gap, textArea.width, detailHeight});
    imageView_->setFrame({{imageArea.x, imageTop}, imageSize});
    if (transparentOverlay_) transparentOverlay_->setFrame(bounds());
    // When a label's size changes, text already drawn stays at the side where reading starts.
    for (const auto& label : {textLabel_, detailTextLabel_})
        label->setContentMode(fue_shouldRelayoutSubviewsForRTL() ? UIViewContentModeRight : UIViewContentModeLeft);
}

bool FUETextContentView::fue_shouldRelayoutSubviewsForRTL() const { return FUEIsRTLLayout() && shouldLayoutForRTL_; }

void FUETextContentView::mirror() {
    // The alignments from before the last mirroring come back first, even if this layout isn't
    // mirrored. Otherwise a right-aligned label turned left would be recorded as left the next
    // time, and its real alignment would be lost.
    for (const auto& [label, alignment] : std::exchange(alignmentsBeforeMirroring_, {})) label->setTextAlignment(alignment);
    if (!fue_shouldRelayoutSubviewsForRTL()) return;
    for (UILabel* label : {textLabel_.get(), detailTextLabel_.get()})
        alignmentsBeforeMirroring_.emplace_back(label, label->textAlignment());
    fue_relayoutSubviewsForRTL(*this);
    // Goes by the recorded alignment, not the label's present one, so the result doesn't depend on
    // what the call above did to it.
    for (const auto& [label, alignment] : alignmentsBeforeMirroring_)
        if (alignment == NSTextAlignmentRight) label->setTextAlignment(NSTextAlignmentLeft);
}

void FUEWrappedTextContentView::layoutSubviews() {
    // The base class doesn't mirror here, as the view isn't exactly of its class; the frames are
    // therefore still unmirrored when the next line runs.
    FUETextContentView::layoutSubviews();
    mirrorIfExactly<FUEWrappedTextContentView>();
}

// ---- What a screen reader says

bool FUETextContentView::isAccessibilityElement() const {
    const auto spoken = objectAs<UIAccessibility>();
    // Without an object, or with one that says nothing about accessibility, the view is no
    // element.
    return spoken && spoken->isAccessibilityElement();
}

std::optional<std::string> FUETextContentView::accessibilityLabel() const {
    const auto spoken = objectAs<UIAccessibility>();
    // A label given by the object replaces the text of both labels; it isn't added to it.
    return spoken && spoken->accessibilityLabel() ? spoken->accessibilityLabel() : spokenLabels();
}

std::optional<std::string> FUETextContentView::spokenLabels() const {
    const std::string spoken = spokenRow(textLabel_->text(), detailTextLabel_->text());
    // Nothing to say is reported as no label instead of an empty one.
    return spoken.empty() ? std::nullopt : std::optional(spoken);
}

std::optional<std::string> FUETextContentView::accessibilityValue() const {
    const auto spoken = objectAs<UIAccessibility>();
    return spoken ? spoken->accessibilityValue() : std::nullopt;
}

std::optional<std::string> FUETextContentView::accessibilityHint() const {
    const auto spoken = objectAs<UIAccessibility>();
    return spoken ? spoken->accessibilityHint() : std::nullopt;
}

std::optional<std::string> FUETextContentView::accessibilityLanguage() const {
    const auto* text = asTextObject(shownObject());
    return text ? text->accessibilityLanguage : std::nullopt;
}

uint64_t FUETextContentView::accessibilityTraits() const {
    const auto spoken = objectAs<UIAccessibility>();
    // The traits are joined, so an object can add some but can't take away those of the view.
    return FUEBaseContentView::accessibilityTraits() | (spoken ? spoken->accessibilityTraits() : 0);
}

}  // namespace dulm
