#pragma once
#include "platform/system/notification_center.h"
#include "sso/profile_source.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

/// A row that shows an identity: picture, name and address. It follows the identity's profile by itself. Main thread.
class SSOIdentityContentViewObject : public FUETextContentViewObject {
public:
    using ProfileSource = std::shared_ptr<SSOProfileSource>;
    SSOIdentityContentViewObject(SSOIdentity::Ref identity, ProfileSource profileSource);
    ContentViewClass contentViewClass() const override;

    SSOIdentity::Ref identity;  // may be null
    const ProfileSource profileSource;
    bool profileImageCircular = false;
    std::shared_ptr<UIImage> profileImage() const;  // in greys when the identity can't be selected
};

class SSOIdentityContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;

    std::shared_ptr<SSOIdentityContentViewObject> identityObject() const { return objectAs<SSOIdentityContentViewObject>(); }
    virtual void updateTextLabelVisibility(const SSOIdentityContentViewObject& object);  // pale when it can't be selected

    LabelText textFromObject(const NSObject& object) const override;
    LabelText detailTextFromObject(const NSObject& object) const override;
    std::shared_ptr<UIImage> imageFromObject(const NSObject& object) const override;
    UIEdgeInsets textInsetsFromObject(const NSObject& object) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void layoutSubviews() override;

protected:
    void didMake() override;

private:
    void profileDidUpdate(const NSNotification& notification);
};

}  // namespace dulm
