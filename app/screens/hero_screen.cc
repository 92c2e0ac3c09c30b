/*
 * Draws the look that its subclasses share: a scrolling paper with a coloured field for watch and
 * texts, and rows below it. Subclasses hand in texts, rows and a corner view; the setters only
 * store them, put them into the hierarchy and ask for a layout. viewDidLayoutSubviews then gives
 * out all frames from top to bottom with one running y, which layOutField carries through the
 * field and returns. A subclass with its own viewDidLoad has to call the one here, or the paper
 * never gets into the view.
 */
#include "app/screens/hero_screen.h"

#include "ui/kit/core/activity_indicator.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/typography.h"
#include "ui/kit/core/view_additions.h"
#include "watch_link/settings/oem_customizations.h"

namespace dulm {

constexpr double heroMargin = 16, heroRowGap = 12, widestHeroColumn = 480, heroCardHeight = 64;
// leastHeightWithWatch is compared with the height of the whole view. anyHeight is only a limit
// for measuring texts; no view becomes that high.
constexpr double roomAroundWatch = 32, leastHeightWithWatch = 480, anyHeight = 10'000;

namespace {

/// A white button as wide as it is given room: an icon, a title, and an arrow that says that it leads on.
class HeroCard : public BWLButton {
public:
    HeroCard(const std::shared_ptr<UIImage>& icon, const std::string& title) : BWLButton({}, BWLColorGroup::whiteColors()) {
        const UIColor faint = UIColor::colorWithWhite(0, NRVTypography::captionFontOpacity());
        // Without an icon the place stays empty, and the title keeps its inset.
        icon_->setImage(icon ? icon->imageWithTintColor(faint) : nullptr);
        arrow_->setImage(BWLIcon::imageWithType(BWLIconChevronRight, faint));
        title_->setText(title);
        title_->setFont(NRVTypography::subheadFont());
        title_->setTextColor(UIColor::colorWithWhite(0, NRVTypography::subheadFontOpacity()));
        title_->setNumberOfLines(2);
        // The button itself carries the title as its label, see didMake; the text would otherwise
        // be offered twice.
        title_->setIsAccessibilityElement(false);
    }

private:
    void didMake() override {
        BWLButton::didMake();
        setElevation(1, UIControlStateNormal);
        // Reads the title that the constructor has set, so both stay the same text.
        setAccessibilityLabel(title_->text());
        for (const auto& part : std::vector<std::shared_ptr<UIView>>{icon_, title_, arrow_}) addSubview(part);
    }
    void layoutSubviews() override {
        // The inset is 2 * 16 + 24 = 56 on both sides, so a card 343 wide leaves the title 231,
        // and an icon in a card 64 high starts at 20.
        constexpr double side = 24, titleInset = 2 * heroMargin + side;
        BWLButton::layoutSubviews();
        const double top = (bounds().height - side) / 2;
        icon_->setFrame({heroMargin, top, side, side});
        title_->setFrame(bounds().insetBy({0, titleInset, 0, titleInset}));
        arrow_->setFrame({bounds().width - heroMargin - side, top, side, side});
        // The frames above are meant for left to right. This has to come after them, since it
        // works on finished frames.
        fue_relayoutSubviewsForRTL(*this);
    }

    const std::shared_ptr<UIImageView> icon_ = make<UIImageView>(), arrow_ = make<UIImageView>();
    const std::shared_ptr<UILabel> title_ = make<UILabel>();
};

}  // namespace

UIColor HeroScreen::fieldColor() {
    return bxr_headerBackgroundColor(NSUserDefaults::standardUserDefaults()).value_or(blue()->darkerColor());
}
UIColor HeroScreen::colorOnField() { return bxr_headerTextColor(NSUserDefaults::standardUserDefaults()).value_or(UIColor::whiteColor()); }

UIStatusBarStyle HeroScreen::preferredStatusBarStyle() const {
    NSUserDefaults& defaults = NSUserDefaults::standardUserDefaults();
    // Asks for the same setting as fieldColor: the maker's style goes with the maker's colour, and
    // light content with the dark blue that stands in for it.
    return bxr_headerBackgroundColor(defaults) ? bxr_statusBarStyle(defaults) : UIStatusBarStyleLightContent;
}

void HeroScreen::viewDidLoad() {
    // The layout itself starts below the status bar; automatic insets would add that distance a
    // second time.
    setAutomaticallyAdjustsScrollViewInsets(false);
    headline_->setFont(NRVTypography::headlineFont());
    explanation_->setFont(NRVTypography::subheadFont());
    for (const auto& label : {headline_, explanation_}) {
        label->setNumberOfLines(0);
        label->setTextAlignment(NSTextAlignmentCenter);
    }
    // The order is the depth: the field comes first and lies behind the watch and the texts.
    for (const auto& part : Views{field_, watch_, headline_, explanation_}) paper_->addSubview(part);
    view()->addSubview(paper_);
    // Added after the paper and outside it, so it stays in place and covers what scrolls beneath
    // the status bar.
    view()->addSubview(statusBarGround_);
}

void HeroScreen::setTexts(const std::string& headline, const std::string& explanation) {
    // Colours are read anew at each call, not once at loading, so calling this again is enough to
    // take over changed settings.
    view()->setBackgroundColor(bxr_mainBackgroundColor(NSUserDefaults::standardUserDefaults()).value_or(UIColor::colorWithWhite(0.96)));
    for (const auto& ground : {field_, statusBarGround_}) ground->setBackgroundColor(fieldColor());
    for (const auto& label : {headline_, explanation_}) label->setTextColor(colorOnField());
    if (corner_) corner_->setTintColor(colorOnField());
    headline_->setText(headline);
    explanation_->setText(explanation);
    setNeedsStatusBarAppearanceUpdate();
    view()->setNeedsLayout();
}

void HeroScreen::setRows(Views rows) {
    // Only rows that are dropped leave the paper, and only new ones enter it. From {a, b} to {b,
    // c}, a is removed, c is added and b is left untouched. The comparison needs the old list, so
    // it comes before the move.
    for (const auto& row : rows_)
        if (!std::count(rows.begin(), rows.end(), row)) row->removeFromSuperview();
    rows_ = std::move(rows);
    for (const auto& row : rows_)
        if (!row->superview()) paper_->addSubview(row);
    view()->setNeedsLayout();
}

void HeroScreen::setCornerView(std::shared_ptr<UIView> corner) {
    if (corner_) corner_->removeFromSuperview();
    corner_ = std::move(corner);
    paper_->addSubview(corner_);
    view()->setNeedsLayout();
}

// Rows

std::shared_ptr<UIView> HeroScreen::card(const std::shared_ptr<UIImage>& icon, const std::string& title, Job action) {
    const auto made = make<HeroCard>(icon, title);
    made->addTarget({this, action}, UIControlEventTouchUpInside);
    return made;
}

std::shared_ptr<UIView> HeroScreen::flatButton(const std::string& title, Job action) {
    const auto button = BWLButton::flatButton(blue());
    button->setCustomTitleColor(blue()->darkerColor());
    return withAction(button, title, std::move(action));
}

std::shared_ptr<UIView> HeroScreen::withAction(const std::shared_ptr<BWLButton>& button, const std::string& title, Job action) {
    button->setTitle(title, UIControlStateNormal);
    button->addTarget({this, action}, UIControlEventTouchUpInside);
    // Must follow the title. The layout takes the size of such a row from its bounds and doesn't
    // measure it again.
    button->sizeToFit();
    return button;
}

std::shared_ptr<UIView> HeroScreen::spinner() {
    // As high as a card, so that it takes the same space in the column.
    const auto indicator = make<BWLActivityIndicator>(CGRect(0, 0, heroCardHeight, heroCardHeight));
    indicator->setStrokeColorGroup(blue());
    indicator->startAnimating();
    return indicator;
}

// Layout

void HeroScreen::viewDidLayoutSubviews() {
    const CGRect all = view()->bounds();
    // A view 375 wide gets a column of 343 starting at 16; one 1024 wide gets the full 480,
    // starting at 272.
    const double width = std::min(all.width - 2 * heroMargin, widestHeroColumn);
    const CGRect column(std::round((all.width - width) / 2), heightUnderStatusBar(*view()), width, all.height);
    paper_->setFrame(all);
    statusBarGround_->setFrame({0, 0, all.width, column.y});

    double y = layOutField(column) + heroMargin;
    for (const auto& row : rows_) {
        // Cards are stretched to the column. Other rows keep the size they came with, so they need
        // one before they are handed to setRows.
        const CGSize size = dynamic_cast<HeroCard*>(row.get()) ? CGSize{width, heroCardHeight} : row->bounds().size();
        row->setFrame({std::round((all.width - size.width) / 2), y, size.width, size.height});
        y += size.height + heroRowGap;
    }
    // y already includes the gap after the last row, which leaves some room below it.
    paper_->setContentSize({all.width, y});
}

/// Answers where it ends.
double HeroScreen::layOutField(const CGRect& column) {
    const double fullWidth = view()->bounds().width;
    if (corner_) corner_->setFrame({{fullWidth - corner_->bounds().width, column.y}, corner_->bounds().size()});
    double y = column.y + roomAroundWatch;
    // On a low view, such as a phone on its side, the watch goes and takes its space with it: the
    // headline moves up to where the watch would begin.
    watch_->setHidden(column.height < leastHeightWithWatch);
    if (!watch_->isHidden()) {
        watch_->setCenter({fullWidth / 2, y + watch_->bounds().height / 2});
        y += watch_->bounds().height + 1.5 * heroMargin;
    }
    for (const auto& label : {headline_, explanation_}) {
        label->setFrame({column.x, y, column.width, std::ceil(label->sizeThatFits({column.width, anyHeight}).height)});
        y = label->frame().maxY() + heroMargin / 2;
    }
    // The last label has already added 8 below itself; another 32 - 8 = 24 make the field end 32
    // below the text.
    y += roomAroundWatch - heroMargin / 2;
    // With a height of 667 and y at 300, the field runs from -667 for 967 and so ends at 300.
    field_->setFrame({0, -column.height, fullWidth, column.height + y});  // also where the user pulls the paper down
    return y;
}

}  // namespace dulm
