#pragma once
#include "sso/screens/views.h"
#include "sso/service.h"
#include "ui/kit/controls/collection_view_controller.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

/// The screen that shows an extension's rows.
class SSOAccountManagerExtensionHost {
public:
    virtual ~SSOAccountManagerExtensionHost() = default;
    virtual void extensionContentNeedsUpdate() = 0;  // the rows have changed
    virtual SSOIdentity::Ref currentIdentity() = 0;
};

/// Rows of the application on the details screen of each identity, in a section of their own.
class SSOAccountManagerExtension {
public:
    using Host = SSOAccountManagerExtensionHost;
    using Row = std::shared_ptr<FUETextContentViewObject>;
    using Action = std::function<void(const Row& row, Host& host)>;
    virtual ~SSOAccountManagerExtension() = default;
    virtual size_t numberOfRowsForExtensionHost(Host& host) = 0;
    virtual Row contentViewObjectForExtensionHost(Host& host, size_t row) = 0;
    virtual Action actionForExtensionHost(Host& host, size_t row) = 0;  // for a tap; may be empty
    virtual void extensionWillAppear(Host&) {}
    virtual void extensionWillDisappear(Host&) {}
};

/// One identity: what the application's extensions have to say of it, and the row that removes it from the phone. Main thread.
class SSOAccountDetailsViewController : public BWLCollectionViewController,
                                        public FUEAlertViewDelegate,
                                        public SSOAccountManagerExtensionHost {
public:
    using Extensions = std::vector<std::shared_ptr<SSOAccountManagerExtension>>;
    SSOAccountDetailsViewController(std::shared_ptr<SSOService> service, SSOIdentity::Ref identity, Extensions extensions = {},
                                    bool showsCancelButton = false)
        : identity(std::move(identity)),
          service_(std::move(service)),
          extensions_(std::move(extensions)),
          showsCancelButton_(showsCancelButton) {}
    const SSOIdentity::Ref identity;

    void extensionContentNeedsUpdate() override { refreshExtensions(); }
    SSOIdentity::Ref currentIdentity() override { return identity; }

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;
    std::optional<UIEdgeInsets> collectionViewInsetForSection(UICollectionView& view, size_t section) override;
    void alertViewDidDisappear(FUEAlertView& alert) override;

protected:
    void didMake() override;

private:
    void refreshExtensions();
    void runActionOfRow(const NSIndexPath& path);
    void confirmRemoveIdentity();
    void removeIdentity();
    void show(const FUEAlertView::Ref& alert);
    void popViewControllerFromNavigationStack();

    const std::shared_ptr<SSOService> service_;
    const Extensions extensions_;
    const bool showsCancelButton_;
    std::vector<std::shared_ptr<SSOAccountManagerExtension>> extensionOfSection_;  // those that have rows
    FUEAlertView::Ref alertView_;                                                  // while one shows
    std::shared_ptr<SSOActivityShieldView> removeShieldView_;                      // while the identity is being removed
};

// What the screens of the account manager have in common

/// A bar button that dismisses the screen.
std::shared_ptr<UIBarButtonItem> closeItemFor(UIViewController& screen);
inline std::optional<UIEdgeInsets> withoutTopOfFirstSection(std::optional<UIEdgeInsets> inset, size_t section) {
    if (inset && section == 0) inset->top = 0;
    return inset;
}

}  // namespace dulm
