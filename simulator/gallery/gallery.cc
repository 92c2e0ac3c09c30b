#include "simulator/gallery/gallery.h"

#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"
#include "platform/system/device.h"
#include "platform/ui/touch_screen.h"
#include "ui/kit/core/button.h"
#include "ui/kit/core/card_style.h"
#include "ui/kit/core/fade_truncating_label.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/core/thumb_track.h"
#include "ui/kit/core/typography.h"
#include "ui/kit/dialogs/activity_indicator.h"
#include "ui/kit/dialogs/sprited_animation_view.h"

namespace dulm {

namespace {

constexpr double margin = 24, gap = 16;
constexpr Duration fingerStays = 150ms;

/// Puts views beside each other, row after row, under headings.
class Gallery {
public:
    explicit Gallery(std::shared_ptr<UIView> sheet) : sheet_(std::move(sheet)) {}

    void heading(const std::string& text) {
        endRow(gap);
        addText(text, NRVTypography::titleFont(), NRVTypography::titleFontOpacity());
        endRow(gap / 2);
    }
    void addText(const std::string& text, const UIFont& font, double opacity) {
        const auto label = make<UILabel>();
        label->setText(text);
        label->setFont(font);
        label->setTextColor(UIColor::colorWithWhite(0, opacity));
        add(label);
    }
    /// In the size it likes, unless it has one.
    void add(const std::shared_ptr<UIView>& view) {
        if (view->bounds().isEmpty()) view->sizeToFit();
        const CGSize size = view->bounds().size();
        if (x_ + size.width > sheet_->bounds().width - margin) endRow(gap);
        view->setFrame({x_, y_, size.width, size.height});
        sheet_->addSubview(view);
        row_.push_back(view);
        x_ += size.width + gap;
    }
    void endRow(double space) {
        double height = 0;
        for (auto& view : row_) height = std::max(height, view->bounds().height);
        for (auto& view : row_) view->setCenter({view->center().x, std::round(y_ + height / 2)});
        if (!row_.empty()) y_ += height + space;
        row_.clear();
        x_ = margin;
    }

private:
    const std::shared_ptr<UIView> sheet_;
    std::vector<std::shared_ptr<UIView>> row_;
    double x_ = margin, y_ = margin;
};

void showType(Gallery& gallery) {
    gallery.heading("Type");
    gallery.addText("Display 2", NRVTypography::display2Font(), NRVTypography::display2FontOpacity());
    gallery.addText("Display 1", NRVTypography::display1Font(), NRVTypography::display1FontOpacity());
    gallery.addText("Headline", NRVTypography::headlineFont(), NRVTypography::headlineFontOpacity());
    gallery.addText("Title", NRVTypography::titleFont(), NRVTypography::titleFontOpacity());
    gallery.endRow(gap / 2);
    gallery.addText("Subhead", NRVTypography::subheadFont(), NRVTypography::subheadFontOpacity());
    gallery.addText("Body 2", NRVTypography::body2Font(), NRVTypography::body2FontOpacity());
    gallery.addText("Body 1", NRVTypography::body1Font(), NRVTypography::body1FontOpacity());
    gallery.addText("Caption", NRVTypography::captionFont(), NRVTypography::captionFontOpacity());
}

/// A colour group a row, each tone with a letter in the colour that can be read on it.
void showColors(Gallery& gallery) {
    gallery.heading("Colours");
    for (int64_t id = 0; id < BWLColorGroup::White; ++id) {
        const auto group = BWLColorGroup::colorGroupWithID(id);
        const auto row = make<UIView>(CGRect(0, 0, 14 * 24, 16));
        for (int64_t tone = 0; tone < 14; ++tone) {
            const auto color = group->colorWithTone(tone);
            if (!color) continue;
            const auto field = make<UILabel>(CGRect(double(tone) * 24, 0, 24, 16));
            field->setBackgroundColor(color);
            field->setText("a");
            field->setFont(FUETypography::fenlixRegularWithSize(11));
            field->setTextAlignment(NSTextAlignmentCenter);
            if (const auto text = group->bodyTextColorOnTone(tone, field->font())) field->setTextColor(*text);
            row->addSubview(field);
        }
        gallery.add(row);
        if (id % 2) gallery.endRow(2);
    }
}

void showIcons(Gallery& gallery) {
    gallery.heading("Icons");
    for (int32_t type = 0; type <= BWLIconTextSMS; ++type)
        gallery.add(make<UIImageView>(BWLIcon::imageWithType(type, BWLColorGroup::colorGroupWithID(type % 18)->regularColor())));
}

std::shared_ptr<BWLButton> titled(std::shared_ptr<BWLButton> button, const std::string& title) {
    button->setTitle(title, UIControlStateNormal);
    return button;
}

/// Gives the button on which a finger is to lie.
std::shared_ptr<UIView> showButtons(Gallery& gallery) {
    gallery.heading("Buttons");
    const auto blue = BWLColorGroup::quembaBlueColors(), green = BWLColorGroup::quembaGreenColors();
    const auto red = BWLColorGroup::quembaRedColors(), yellow = BWLColorGroup::quembaYellowColors();
    const auto disabled = titled(BWLButton::raisedButton(blue), "Disabled");
    disabled->setDisabledAlpha(0.5);
    disabled->setEnabled(false);
    const auto flat = titled(BWLButton::flatButton(), "Flat");
    flat->setCustomTitleColor(blue->regularColor());
    const auto touched = titled(BWLButton::raisedButton(green), "Touched");
    const auto star = BWLButton::floatingButton(red), add = BWLButton::floatingButton(yellow, true);
    star->setImage(BWLIcon::imageWithType(BWLIconStar, UIColor::whiteColor()), UIControlStateNormal);
    add->setImage(BWLIcon::imageWithType(BWLIconAdd, UIColor::blackColor()), UIControlStateNormal);
    for (const auto& button :
         {flat, titled(BWLButton::raisedButton(), "Raised"), titled(BWLButton::raisedButton(blue), "Blue"), disabled, touched, star, add})
        gallery.add(button);
    return touched;
}

void showTracks(Gallery& gallery) {
    gallery.heading("Tracks");
    for (const double value : {0.0, 0.3, 1.0}) {
        const auto slider = make<BWLThumbTrack>(CGRect(0, 0, 120, 24));
        slider->setTrackOffColor(UIColor::colorWithWhite(0, 0.26));
        slider->setValue(value);
        gallery.add(slider);
    }
    for (const double value : {0.0, 1.0}) {
        const auto toggle = make<BWLThumbTrack>(CGRect(0, 0, 36, 24), BWLColorGroup::colorGroupWithID(BWLColorGroup::Teal));
        toggle->trackHeight = 14;
        toggle->trackEndsAreRounded = true;
        toggle->setThumbRadius(10);
        toggle->thumbView()->setHasShadow(true);
        toggle->setThumbOffColor(UIColor::colorWithWhite(0.98));
        toggle->setTrackOffColor(UIColor::colorWithWhite(0, 0.26));
        toggle->setInterpolateOnOffColors(true);
        toggle->setNumDiscreteValues(2);
        toggle->setValue(value);
        gallery.add(toggle);
    }
}

/// A circle that fills up, one frame below the other.
std::shared_ptr<UIImage> fillingCircle() {
    constexpr int frames = 12;
    constexpr double side = 24;
    CGContext context({side, side * frames}, UIDevice::current().screenScale);
    for (int i = 0; i < frames; ++i) {
        const CGRect frame(0, side * i, side, side);
        context.stroke(UIBezierPath::bezierPathWithOvalInRect(frame.insetBy({2, 2, 2, 2})), UIColor::blackColor(), 2);
        const double inset = side / 2 - 8.0 * i / (frames - 1);
        if (i) context.fill(UIBezierPath::bezierPathWithOvalInRect(frame.insetBy({inset, inset, inset, inset})), UIColor::blackColor());
    }
    return context.image();
}

void showAnimations(Gallery& gallery) {
    gallery.heading("Animations");
    for (const double radius : {12.0, 18.0, 24.0}) {
        const auto spinner = make<BWLActivityIndicator>(CGRect(0, 0, 2 * radius, 2 * radius));
        spinner->setSpinnerRadius(radius);
        spinner->setStrokeWidth(radius / 6);
        spinner->setShowTrack(radius > 20);
        if (radius < 20) spinner->setStrokeColorGroup(BWLColorGroup::colorGroupWithID(BWLColorGroup::Purple));
        gallery.add(spinner);
        spinner->startAnimating();
    }
    for (const int64_t rate : {4, 9, 15}) {  // frames a second: the picture shows them at different ones
        const auto sprite = make<NRVSpritedAnimationView>(fillingCircle());
        sprite->setFrame({0, 0, 24, 24});
        sprite->setTintColor(BWLColorGroup::quembaBlueColors()->regularColor());
        sprite->frameRate = rate;
        gallery.add(sprite);
        sprite->startAnimatingWithCompletion();
    }
}

void showCards(Gallery& gallery) {
    gallery.heading("Cards and labels");
    const char* titles[] = {"First", "A touched one", "A last one, whose text is too long for its card"};
    for (const bool isDark : {false, true}) {
        const auto style = make<FUECardStyle>();
        style->setUsesDarkTheme(isDark);
        const auto card = make<UIView>(CGRect(0, 0, 240, 3 * 40));
        for (int i = 0; i < 3; ++i) {
            const auto cell = make<UIImageView>(CGRect(0, 40 * i, 240, 40));
            cell->setImage(style->backgroundImage(i == 0, i == 2, i == 1, true));
            const auto label = make<BVKFadeTruncatingLabel>(cell->bounds().insetBy({0, 17, 0, 17}));
            label->setText(titles[i]);
            label->setFont(FUEResources::sharedInstance().cardTextFont());
            label->setTextColor(isDark ? UIColor::whiteColor() : FUEResources::sharedInstance().darkTextColor());
            cell->addSubview(label);
            card->addSubview(cell);
        }
        gallery.add(card);
    }
    gallery.endRow(gap);
}

}  // namespace

Result<> saveGallery(const std::string& file) {
    Simulation engine(1);              // so that everything that moves is always caught at the same moment
    engine.setWallClock(Date::now());  // for the date of the file
    Process process(engine, "gallery");
    registerKitClasses();
    UIDevice::current().screenWidth = 760;
    UIDevice::current().screenHeight = 940;

    const auto window = make<UIWindow>();
    window->setBackgroundColor(UIColor::colorWithWhite(0.98));
    window->makeKeyAndVisible();
    Gallery gallery(window);
    showType(gallery);
    showColors(gallery);
    showIcons(gallery);
    const auto touched = showButtons(gallery);
    showTracks(gallery);
    showAnimations(gallery);
    showCards(gallery);
    process.run(500ms);
    UITouchScreen::current().down(touched->center());
    process.run(fingerStays);

    const auto picture = UIScreen::mainScreen().picture()->pngRepresentation();
    if (!picture) return picture.error();
    return NSFileManager::defaultManager().write(*picture, file);
}

}  // namespace dulm
