/*
 * Declares the rows and the section header that the side view's data sources fill. An item row
 * keeps its item and asks the item's layout source for the frames, while the account and action
 * rows take plain values and place their parts themselves. The subviews are made with the object
 * and stay the same for its whole life; reuse changes just their content.
 */
#pragma once
#include "platform/ui/collection/collection_view.h"
#include "ui/kit/core/ink_view.h"
#include "ui/kit/side_view/carousel/avatar_view.h"

namespace dulm {

/// A row of the side view. Whoever follows the fingers gives it ink.
class FUESideViewCell : public UICollectionViewCell {
public:
    explicit FUESideViewCell(const CGRect& frame = {});
    // The content view looks up the row under the finger and passes this view to the touch
    // controller.
    const std::shared_ptr<BWLInkView>& inkView() const { return inkView_; }
    void setHighlighted(bool highlighted, bool animated = false) override;
    void setSelected(bool selected, bool animated = false) override;
    void layoutSubviews() override;

private:
    const std::shared_ptr<BWLInkView> inkView_;
};

/// Shows a `FUESideViewItem`.
class FUESideViewItemCell : public FUESideViewCell {
public:
    explicit FUESideViewItemCell(const CGRect& frame = {});
    const std::shared_ptr<FUESideViewItem>& item() const { return item_; }
    // Title, icons and colours are handed to the subviews here and nowhere else, so an item that
    // is changed later needs another call.
    void updateCellWithItem(const std::shared_ptr<FUESideViewItem>& item);
    void setSelected(bool selected, bool animated = false) override;
    void prepareForReuse() override;
    void layoutSubviews() override;
    std::optional<std::string> accessibilityLabel() const override;
    std::optional<std::string> accessibilityValue() const override;

private:
    // To be called after a change of the item or of the selection, the two things it depends on.
    void updateBackground();

    // Null until the first update, so whatever may run earlier, such as a layout, checks it.
    std::shared_ptr<FUESideViewItem> item_;
    // Kept apart from the item, so that the view shown so far can still be found and removed when
    // a new item arrives or the same one has a different accessory.
    std::shared_ptr<UIView> accessoryView_;
    const std::shared_ptr<UIView> selectedBackground_ = make<UIView>();  // of an item that has none of its own
    const std::shared_ptr<UIImageView> iconView_ = make<UIImageView>();
    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>(), subtitleLabel_ = make<UILabel>();
};

/// A line, and below it the title of a section, if it has one.
class FUESideViewItemSectionHeaderView : public UICollectionReusableView {
public:
    explicit FUESideViewItemSectionHeaderView(const CGRect& frame = {});
    void setTitle(const std::string& title);
    // The empty title also hides the label at the next layout.
    void prepareForReuse() override { setTitle(""); }
    void layoutSubviews() override;

private:
    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>();
    const std::shared_ptr<UIView> divider_ = make<UIView>();
};

/// An account in the list of accounts.
class FUESideViewProfileCell : public FUESideViewCell {
public:
    explicit FUESideViewProfileCell(const CGRect& frame = {});
    void setEmail(const std::string& email);
    // Needs no new layout, as the avatar's frame doesn't depend on its picture.
    void setProfileImage(const std::shared_ptr<UIImage>& image) { avatarView_->setAvatarImage(image); }
    void prepareForReuse() override;
    void layoutSubviews() override;
    // This is whatever setEmail() was given, which is the display name for an account without an
    // email.
    std::optional<std::string> accessibilityLabel() const override { return emailLabel_->text(); }

private:
    const std::shared_ptr<FUESideViewAvatarView> avatarView_ = make<FUESideViewAvatarView>();
    const std::shared_ptr<UILabel> emailLabel_ = make<UILabel>();
};

/// Something to do, in the list of accounts.
class FUESideViewTextCell : public FUESideViewCell {
public:
    explicit FUESideViewTextCell(const CGRect& frame = {});
    // This class doesn't clear title and image for reuse, so whoever dequeues a row sets both.
    void setTitle(const std::string& title);
    // Null is allowed: the text then starts where the image would.
    void setImage(const std::shared_ptr<UIImage>& image);
    void layoutSubviews() override;
    std::optional<std::string> accessibilityLabel() const override { return textLabel_->text(); }

private:
    const std::shared_ptr<UIImageView> imageView_ = make<UIImageView>();
    const std::shared_ptr<UILabel> textLabel_ = make<UILabel>();
};

}  // namespace dulm
