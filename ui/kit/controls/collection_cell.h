#pragma once
#include "platform/ui/collection/collection_view.h"
#include "platform/ui/image_view.h"
#include "ui/kit/core/ink_view.h"
#include "ui/kit/rows/content_view.h"

namespace dulm {

enum BWLCollectionViewCellAccessoryType { BWLCollectionViewCellAccessoryNone, BWLCollectionViewCellAccessoryDisclosureIndicator };

/// Shows a content object in a collection. Main thread.
class BWLCollectionViewCell : public UICollectionViewCell {
public:
    /// What the style of the collection gives it at its place.
    struct Looks {
        std::optional<UIColor> backgroundColor;
        std::shared_ptr<UIImage> backgroundImage;
        UIEdgeInsets backgroundOverhang;  // a card's border lies outside its cells
        bool hasLineAbove = false;
        std::optional<UIEdgeInsets> lineBelow;  // how far it keeps from the sides
        BWLCollectionViewCellAccessoryType accessoryType = BWLCollectionViewCellAccessoryNone;
        bool ripples = false;
    };

    BWLCollectionViewCell();
    void updateWithObject(const std::shared_ptr<NSObject>& object);
    const std::shared_ptr<UIView>& hostedView() const { return hosted_.view(); }
    const Looks& looks() const { return looks_; }
    void setLooks(Looks looks);
    static double widthTakenByAccessory(BWLCollectionViewCellAccessoryType type);

    void setSelected(bool selected, bool animated = false) override;
    void setHighlighted(bool highlighted, bool animated = false) override;
    void prepareForReuse() override;
    void layoutSubviews() override;
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;

private:
    HostedContentView hosted_;
    Looks looks_;
    CGPoint touchedAt_;
    const std::shared_ptr<UIImageView> background_ = make<UIImageView>(), accessory_ = make<UIImageView>();
    const std::shared_ptr<UIView> lineAbove_ = make<UIView>(), lineBelow_ = make<UIView>();
    const std::shared_ptr<BWLInkView> ink_ = make<BWLInkView>(CGRect(), UIColor::colorWithWhite(0, 0.06));
};

/// Shows a content object as the header or the footer of a section, on the collection's own background.
class BWLCollectionSupplementaryView : public UICollectionReusableView {
public:
    BWLCollectionSupplementaryView() { addSubview(content_); }
    void updateWithObject(const std::shared_ptr<NSObject>& object, const UIEdgeInsets& sectionInset);
    const std::shared_ptr<UIView>& hostedView() const { return hosted_.view(); }

    void prepareForReuse() override;
    void layoutSubviews() override { content_->setFrame(bounds().insetBy(sides_)); }

private:
    HostedContentView hosted_;
    UIEdgeInsets sides_;
    const std::shared_ptr<UIView> content_ = make<UIView>();
};

}  // namespace dulm
