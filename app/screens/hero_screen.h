#pragma once
#include "platform/ui/label.h"
#include "platform/ui/scroll_view.h"
#include "platform/ui/view_controller.h"
#include "ui/kit/core/button.h"

namespace dulm {

/// What the application's own screens look like: a watch on a field of its maker's colour, a headline and a line of explanation, and below
/// them a column of rows. All of it scrolls where it doesn't fit. Main thread.
class HeroScreen : public UIViewController {
public:
    UIStatusBarStyle preferredStatusBarStyle() const override;
    void viewDidLoad() override;
    void viewDidLayoutSubviews() override;

protected:
    using Views = std::vector<std::shared_ptr<UIView>>;
    static UIColor fieldColor();
    static UIColor colorOnField();

    void setTexts(const std::string& headline, const std::string& explanation);
    void setRows(Views rows);                          // a card fills the column; anything else stands in its middle
    void setCornerView(std::shared_ptr<UIView> view);  // before the texts; it takes their colour as its tint

    // Actions run only while the screen lives.
    std::shared_ptr<UIView> card(const std::shared_ptr<UIImage>& icon, const std::string& title, Job action);
    std::shared_ptr<UIView> raisedButton(const std::string& title, Job action) {
        return withAction(BWLButton::raisedButton(blue()), title, action);
    }
    std::shared_ptr<UIView> flatButton(const std::string& title, Job action);
    static std::shared_ptr<UIView> spinner();

private:
    static BWLColorGroupRef blue() { return BWLColorGroup::quembaBlueColors(); }
    std::shared_ptr<UIView> withAction(const std::shared_ptr<BWLButton>& button, const std::string& title, Job action);
    double layOutField(const CGRect& column);

    const std::shared_ptr<UIScrollView> paper_ = make<UIScrollView>();
    const std::shared_ptr<UIView> field_ = make<UIView>(), statusBarGround_ = make<UIView>();
    const std::shared_ptr<UIImageView> watch_ = make<UIImageView>(UIImage::imageNamed("Screens/watch"));
    const std::shared_ptr<UILabel> headline_ = make<UILabel>(), explanation_ = make<UILabel>();
    std::shared_ptr<UIView> corner_;
    Views rows_;
};

}  // namespace dulm
