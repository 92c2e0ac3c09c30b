/*
 * Holds the settings for the looks of a collection and the questions a delegate may answer for
 * single sections or items. A setter goes through change, which stores the value and reloads the
 * view, so the cells and sizes are worked out anew. The derived methods at the end of the public
 * part combine settings and answers, and the view controller uses them for both layout and cells.
 * The collection view owns its style controller, which refers back to it.
 */
#pragma once
#include "ui/kit/controls/collection_cell.h"
#include "ui/kit/core/card_style.h"

namespace dulm {

// The styles differ in the insets around a section and in what frames it. The last one behaves as
// a card while editing is on and otherwise as the default, so switching it also changes the width
// of the items.
enum BWLCollectionViewCellStyle {
    BWLCollectionViewCellStyleDefault,  // from edge to edge, one section right under the other
    BWLCollectionViewCellStyleGrouped,  // with room between the sections
    BWLCollectionViewCellStyleCard,     // each section on a card
    BWLCollectionViewCellStyleCardWhileEditing
};
// A list gives an item the whole width of its section. A grid shares that width among the columns
// and ignores the section insets of the cell style.
enum BWLCollectionViewCellLayoutType { BWLCollectionViewCellLayoutTypeList, BWLCollectionViewCellLayoutTypeGrid };
// Only the value for none is ever tested, so the other two draw the same line.
enum BWLCollectionViewCellDividerStyle {
    BWLCollectionViewCellDividerStyleDefault = 0,  // a line, like the next
    BWLCollectionViewCellDividerStyleLine = 1,
    BWLCollectionViewCellDividerStyleNone = 6
};
// Bits that can be joined: 1 | 2 = 3 keeps the line away from both sides, 0 from neither.
enum BWLCollectionViewCellDividerStyleInsets : unsigned {
    BWLCollectionViewCellDividerInsetLeading = 1,
    BWLCollectionViewCellDividerInsetTrailing = 2
};
enum BWLCollectionViewInkTouchStyle { BWLCollectionViewInkTouchStyleRipple, BWLCollectionViewInkTouchStyleNone };

/// Where sections or items look unlike the rest. What isn't answered is the style controller's own.
class BWLCollectionViewStyleDelegate {
public:
    virtual ~BWLCollectionViewStyleDelegate() = default;
    virtual std::optional<BWLCollectionViewCellDividerStyle> collectionViewCellDividerStyleForSection(UICollectionView&, size_t) {
        return std::nullopt;
    }
    virtual std::optional<unsigned> collectionViewCellDividerStyleInsetsForSection(UICollectionView&, size_t) { return std::nullopt; }
    virtual std::optional<UIColor> collectionViewInnerBackgroundColor(UICollectionView&, const NSIndexPath&) { return std::nullopt; }
    // Asked both when an item is measured and when its cell is styled. The two answers must agree,
    // or the height is worked out for another content width than the cell has.
    virtual BWLCollectionViewCellAccessoryType collectionViewAccessoryType(UICollectionView&, const NSIndexPath&) {
        return BWLCollectionViewCellAccessoryNone;
    }
    virtual BWLCollectionViewInkTouchStyle collectionViewInkTouchStyle(UICollectionView&, const NSIndexPath&) {
        return BWLCollectionViewInkTouchStyleRipple;
    }
};

/// The looks of one `BWLCollectionView`, which shows a change at once. Main thread.
class BWLCollectionViewStyleController {
public:
    // Keeps only a reference, so the view must outlive this object. Nothing is called on the view
    // here, as it may still be under construction.
    explicit BWLCollectionViewStyleController(UICollectionView& owner) : view_(owner) {}

    void setDelegate(std::weak_ptr<BWLCollectionViewStyleDelegate> delegate) { change(delegate_, std::move(delegate)); }
    BWLCollectionViewCellStyle cellStyle() const { return cellStyle_; }
    void setCellStyle(BWLCollectionViewCellStyle style) { change(cellStyle_, style); }
    bool isEditing() const { return editing_; }
    void setEditing(bool editing) { change(editing_, editing); }
    const UIColor& innerBackgroundColor() const { return innerBackgroundColor_; }  // of the cells
    void setInnerBackgroundColor(const UIColor& color) { change(innerBackgroundColor_, color); }

    BWLCollectionViewCellLayoutType cellLayoutType() const { return cellLayoutType_; }
    void setCellLayoutType(BWLCollectionViewCellLayoutType type) { change(cellLayoutType_, type); }
    size_t gridColumnCount() const { return gridColumnCount_; }
    // At least 1, because itemWidthInRoom divides by it.
    void setGridColumnCount(size_t count) { change(gridColumnCount_, std::max<size_t>(count, 1)); }
    double gridPadding() const { return gridPadding_; }  // around and between the items
    void setGridPadding(double padding) { change(gridPadding_, padding); }

    BWLCollectionViewCellDividerStyle cellDividerStyle() const { return cellDividerStyle_; }
    void setCellDividerStyle(BWLCollectionViewCellDividerStyle style) { change(cellDividerStyle_, style); }
    unsigned cellDividerStyleInsets() const { return cellDividerStyleInsets_; }  // from which sides the dividers keep away
    void setCellDividerStyleInsets(unsigned sides) { change(cellDividerStyleInsets_, sides); }
    const UIEdgeInsets& cellDividerInsets() const { return cellDividerInsets_; }  // and how far; 0: 72 points leading, 16 trailing
    void setCellDividerInsets(const UIEdgeInsets& insets) { change(cellDividerInsets_, insets); }

    // What follows from all that
    UIEdgeInsets sectionInset() const;
    // Serves as the space between rows as well as between columns. In a list the cells touch, so
    // that dividers and card pictures join up.
    double itemSpacing() const { return isGrid() ? gridPadding_ : 0; }
    // Takes the width inside the section insets and answers that of one item, never below 0.
    double itemWidthInRoom(double width) const;
    BWLCollectionViewCellAccessoryType accessoryTypeAtIndexPath(const NSIndexPath& path) const;
    // Not const, since it may add a card style for a colour that is new.
    BWLCollectionViewCell::Looks looksAtIndexPath(const NSIndexPath& path);
    void restyleVisibleCells();

private:
    // Reloads even if the value is the same as before, so a setter is better not called from
    // within the layout or the delegate's answers.
    template <class T>
    void change(T& place, T value) {
        place = std::move(value);
        view_.reloadData();
    }
    // The delegate is held weakly and may be gone. The shared pointer answered here keeps it alive
    // during the call, and the callers use it without testing for null.
    std::shared_ptr<BWLCollectionViewStyleDelegate> answers() const {
        return orStandardAnswers<BWLCollectionViewStyleDelegate>(delegate_.lock());
    }
    // Asked before the cell style wherever insets are chosen, so the grid padding wins over the
    // margins of cards and groups.
    bool isGrid() const { return cellLayoutType_ == BWLCollectionViewCellLayoutTypeGrid; }
    bool showsCards() const;
    std::optional<UIEdgeInsets> dividerInSection(size_t section) const;
    FUECardStyle& cardsInColor(const UIColor& color);

    UICollectionView& view_;
    std::weak_ptr<BWLCollectionViewStyleDelegate> delegate_;
    BWLCollectionViewCellStyle cellStyle_ = BWLCollectionViewCellStyleDefault;
    bool editing_ = false;
    UIColor innerBackgroundColor_ = UIColor::whiteColor();
    BWLCollectionViewCellLayoutType cellLayoutType_ = BWLCollectionViewCellLayoutTypeList;
    size_t gridColumnCount_ = 2;
    double gridPadding_ = 8;
    BWLCollectionViewCellDividerStyle cellDividerStyle_ = BWLCollectionViewCellDividerStyleDefault;
    unsigned cellDividerStyleInsets_ = 0;
    UIEdgeInsets cellDividerInsets_;
    std::vector<std::shared_ptr<FUECardStyle>> cards_;  // one for each colour, with its pictures
};

/// A collection in the kit's looks.
class BWLCollectionView : public UICollectionView {
public:
    BWLCollectionView(const CGRect& frame, std::shared_ptr<UICollectionViewLayout> layout);
    BWLCollectionViewStyleController& styleController() { return styleController_; }

private:
    void didAnimateChanges() override;
    // Built after the base class and destroyed before it, so its reference to the view holds for
    // its whole life.
    BWLCollectionViewStyleController styleController_{*this};
};

}  // namespace dulm
