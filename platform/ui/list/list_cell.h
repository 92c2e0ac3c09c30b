#pragma once
#include "platform/base/index.h"
#include "platform/ui/view.h"

namespace dulm {

inline constexpr const char* UICollectionElementKindSectionHeader = "UICollectionElementKindSectionHeader";
inline constexpr const char* UICollectionElementKindSectionFooter = "UICollectionElementKindSectionFooter";

/// Where and how a cell, a header or a footer shows in a table or a collection. A value.
struct UICollectionViewLayoutAttributes {
    NSIndexPath indexPath;
    std::string representedElementKind;  // empty for a cell
    CGRect frame;                        // before the transform
    double alpha = 1;
    CGAffineTransform transform;
    int zIndex = 0;
    bool hidden = false;

    bool isCell() const { return representedElementKind.empty(); }
    friend bool operator==(const UICollectionViewLayoutAttributes&, const UICollectionViewLayoutAttributes&) = default;
};

/// A view that is put by when it leaves the screen, and is handed out again under its identifier.
class UICollectionReusableView : public UIView {
public:
    using UIView::UIView;
    const std::string& reuseIdentifier() const { return reuseIdentifier_; }  // empty: it isn't used again
    void setReuseIdentifier(std::string identifier) { reuseIdentifier_ = std::move(identifier); }
    virtual void prepareForReuse() {}
    virtual void applyLayoutAttributes(const UICollectionViewLayoutAttributes&) {}

private:
    std::string reuseIdentifier_;
};

/// What the cells of tables and collections share. From the back: the background, the background that shows while the cell is
/// touched or selected, and the content view, into which everything else belongs.
class UIListCell : public UICollectionReusableView {
public:
    explicit UIListCell(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());

    const std::shared_ptr<UIView>& contentView() const { return contentView_; }
    const std::shared_ptr<UIView>& backgroundView() const { return backgroundView_; }
    virtual void setBackgroundView(std::shared_ptr<UIView> view);
    const std::shared_ptr<UIView>& selectedBackgroundView() const { return selectedBackgroundView_; }
    virtual void setSelectedBackgroundView(std::shared_ptr<UIView> view);

    bool isSelected() const { return selected_; }
    virtual void setSelected(bool selected, bool animated = false);
    bool isHighlighted() const { return highlighted_; }  // a finger is on it
    virtual void setHighlighted(bool highlighted, bool animated = false);

    void prepareForReuse() override;
    uint64_t accessibilityTraits() const override;

protected:
    virtual bool looksSelected() const { return selected_ || highlighted_; }
    void showSelection(bool animated);

private:
    void replaceBackground(std::shared_ptr<UIView>& place, std::shared_ptr<UIView> view, size_t index);
    const std::shared_ptr<UIView> contentView_;
    std::shared_ptr<UIView> backgroundView_, selectedBackgroundView_;
    bool selected_ = false, highlighted_ = false, lit_ = false;
};

}  // namespace dulm
