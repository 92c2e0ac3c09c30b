/*
 * Fills, measures and lays out a table row of two stacked texts beside an optional picture. The
 * table asks for a height before the row has a cell, so heightForObject() works from the object
 * through the hooks, while layoutSubviews() works from what shouldUpdateCellWithObject() left in
 * the labels. Both measure with heightOfString() and the same label rules, so a change to padding,
 * insets or fonts has to reach both routes. The text insets are stored while filling and read at
 * layout, so a cell has to be filled before its texts make room for the picture.
 */
#include "ui/kit/tables/text_cell.h"

#include "platform/dispatch/engine.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/table_model/spoken_row.h"

namespace dulm {

constexpr double minimumTextCellHeight = 44, gapAfterCellImage = 10;

void FUETextCell::didMake() {
    TextCell::didMake();
    const auto& resources = FUEResources::sharedInstance();
    // The white set here is also a mark: letHighlightShowThroughLabels() clears a label only while
    // it is still exactly this white, so a label given another colour keeps it.
    const auto style = [&](UILabel& label, const LabelRules& rules, const UIColor& color) {
        applyLabelRules(label, rules);
        label.setTextColor(color);
        label.setHighlightedTextColor(resources.highlightedTextColor());
        label.setBackgroundColor(UIColor::whiteColor());
    };
    style(*textLabel(), textRules(), resources.mediumTextColor());
    style(*detailTextLabel(), detailTextRules(), resources.lightTextColor());
    imageView()->setContentMode(UIViewContentModeCenter);
}

std::shared_ptr<UILabel> FUETextCell::attributedLabelIn(std::shared_ptr<AttributedLabel>& place) {
    // Made at the first call, which comes from didMake(); `place` refers to the member, so later
    // calls return the same label and add no second subview.
    if (!place) {
        place = make<AttributedLabel>();
        contentView()->addSubview(place);
    }
    return place;
}

std::shared_ptr<UILabel> FUETextCell::textLabel() {
    return textLabelIsAttributed() ? attributedLabelIn(attributedTextLabel_) : TextCell::textLabel();
}

std::shared_ptr<UILabel> FUETextCell::detailTextLabel() {
    return detailTextLabelIsAttributed() ? attributedLabelIn(attributedDetailTextLabel_) : TextCell::detailTextLabel();
}

bool FUETextCell::shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) {
    // Kept because boundsForText() runs at layout, when the object is no longer at hand.
    textInsets_ = textInsetsFromObject(*object);
    setLabelText(*textLabel(), textFromObject(*object), textLabelIsAttributed());
    setLabelText(*detailTextLabel(), detailTextFromObject(*object), detailTextLabelIsAttributed());
    imageView()->setImage(imageFromObject(*object));
    if (!textLabelIsAttributed() && !detailTextLabelIsAttributed()) speakAsOneRow(*this);  // others may have links to go to
    if (const auto* named = dynamic_cast<const FUETextCellObject*>(object.get()))
        setAccessibilityIdentifier(named->accessibilityIdentifier);
    setNeedsLayout();
    return true;
}

void FUETextCell::setSelected(bool selected, bool animated) {
    // The base class goes first, so that looksSelected() is asked after the new state has been
    // handed on.
    TextCell::setSelected(selected, animated);
    letHighlightShowThroughLabels();
}

void FUETextCell::setHighlighted(bool highlighted, bool animated) {
    TextCell::setHighlighted(highlighted, animated);
    letHighlightShowThroughLabels();
}

/// For good: they would show as white boxes also while the highlight fades.
void FUETextCell::letHighlightShowThroughLabels() {
    if (!looksSelected()) return;
    for (const auto& label : {textLabel(), detailTextLabel()})
        if (label->backgroundColor() == UIColor::whiteColor()) label->setBackgroundColor(UIColor::clearColor());
}

// ---- Heights

/// The texts begin where those of the other rows and the dividers do.
UIEdgeInsets FUETextCell::cellPadding() const {
    const UIEdgeInsets divider = FUECardStyle::dividerInsets();
    return {10, divider.left, 10, divider.right};
}

UIEdgeInsets FUETextCell::textInsetsFromObject(const NSObject& object) const {
    const auto image = imageFromObject(object);
    // A picture 40 wide moves the texts by 50; without one, or with one of no width, the gap is
    // dropped too.
    return {.left = image && image->size().width > 0 ? image->size().width + gapAfterCellImage : 0};
}

/// The row has no cell yet, so the table's delegate is shown one that never appears.
static UITableViewCellAccessoryType accessoryThatRowWillGet(UITableView& table, const NSIndexPath& path) {
    struct PrototypeCell : UITableViewCell {};
    auto& prototype = shared<PrototypeCell>();
    // The prototype is shared between calls and would otherwise keep the accessory that the
    // delegate gave it for an earlier row.
    prototype.setAccessoryType(UITableViewCellAccessoryNone);
    // The delegate gets a bare UITableViewCell here, during measuring, so it can't count on its
    // own cell class in this call.
    orStandardAnswers<UITableViewDelegate>(table.delegate())->tableViewWillDisplayCell(table, prototype, path);
    return prototype.accessoryType();
}

CGRect FUETextCell::contentBoundsWithTableView(UITableView& table, const NSIndexPath& path) const {
    // Only the width is of use for measuring, as the height is still that of the table. With a
    // table 320 wide, 10 of card and 15 of padding on each side and an accessory of 20, 250
    // remain.
    CGRect room = table.bounds().insetBy(FUETableCellStyle::standard().contentViewInsetsForTableView(table)).insetBy(cellPadding());
    room.width -= FUETableCellStyle::widthOfAccessoryWhenMeasuring(accessoryThatRowWillGet(table, path)) +
                  FUETableCellStyle::widthOfEditingControlsWhenMeasuring(table, path);
    return room;
}

MeasuredText FUETextCell::heightOfString(const LabelText& text, const LabelRules& rules, double width) {
    const auto* attributed = std::get_if<NSAttributedString>(&text);
    if (!attributed || attributed->empty()) return measureText(text, rules, width);
    const CGSize size = sizeOfAttributedString(withDefaultFont(*attributed, rules.font), width, rules.lineLimit());
    // No actual font is given back here, so layoutSubviews() leaves the fonts of an attributed
    // text alone.
    return {size.height, size};
}

double FUETextCell::textHeightForObject(const NSObject& object, const NSIndexPath& path, UITableView& table) const {
    const double width = contentBoundsWithTableView(table, path).insetBy(textInsetsFromObject(object)).width;
    const double text = heightOfString(textFromObject(object), textRules(), width).height;
    const double detail = heightOfString(detailTextFromObject(object), detailTextRules(), width).height;
    const auto image = imageFromObject(object);
    // The picture stands beside the texts, so the taller side counts: texts of 20 and 16 next to a
    // picture of 30 give 36.
    return std::max(text + detail, image ? image->size().height : 0);
}

double FUETextCell::heightForObject(const NSObject& object, const NSIndexPath& path, UITableView& table) const {
    const UIEdgeInsets around = cellPadding(), insets = textInsetsFromObject(object);
    // With 10 of padding above and below, a text height of 36 gives 56, while a single line of 20
    // would give 40 and is raised to 44.
    return std::max(minimumTextCellHeight,
                    around.top + insets.top + textHeightForObject(object, path, table) + insets.bottom + around.bottom);
}

// ---- Layout

static UIColor randomMutedColor() {
    // Levels run from 64 to 191 of 255, so no part is close to black or white.
    const auto level = [] { return (randomBelow(128) + 64) / 255.0; };
    const double red = level(), green = level(), blue = level();
    return UIColor::colorWithRed(red, green, blue);
}

void FUETextCell::layoutSubviews() {
    // These two run before any bounds are read, and the frames set further down replace those they
    // gave to the labels and the picture.
    TextCell::layoutSubviews();
    FUETableCellStyle::standard().layoutSubviewsOfCell(*this);
    if (debugColorizeSubviews)
        for (const auto& view : contentView()->subviews()) view->setBackgroundColor(randomMutedColor());

    const CGRect imageArea = contentView()->bounds().insetBy(cellPadding());
    const CGSize imageSize = imageView()->sizeThatFits({});
    // Rounded down to whole points: in an area 36 high that begins at 10, a picture 25 high leaves
    // 5.5 above it and is put at 15.
    imageView()->setFrame({{imageArea.x, imageArea.y + std::floor((imageArea.height - imageSize.height) / 2)}, imageSize});

    const CGRect area = boundsForText();
    const MeasuredText text = heightOfString(stringForTextLabel(), textRules(), area.width);
    const MeasuredText detail = heightOfString(stringForDetailTextLabel(), detailTextRules(), area.width);
    // If measuring settled on another font, the label has to draw with it, or the text would not
    // fit the height reserved for it.
    if (text.actualFont) textLabel()->setFont(*text.actualFont);
    if (detail.actualFont) detailTextLabel()->setFont(*detail.actualFont);
    // Both texts are centred as one block. In a row 44 high the area is 24, so a title of 20
    // without a detail starts 2 below the padding.
    const double y = area.y + std::floor((area.height - text.height - detail.height) / 2);
    textLabel()->setFrame({area.x, y, area.width, text.height});
    detailTextLabel()->setFrame({area.x, y + text.height, area.width, detail.height});
    if (!FUETableCellStyle::standard().shouldLayoutCellViewsForRTL()) return;
    // The frames above are worked out from left to right, so mirroring comes last; done earlier,
    // it would be overwritten.
    fue_relayoutSubviewsForRTL(*this);
    fue_relayoutSubviewsForRTL(*contentView());
}

}  // namespace dulm
