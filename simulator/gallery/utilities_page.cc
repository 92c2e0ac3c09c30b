/*
 * Fills a plain Sheet with samples of layout equations, styled text, distances, animated pictures
 * and snapshots. utilitiesPage() makes the sheet and passes it to four functions, whose order is
 * the order on the page. They share no state: each puts down its own heading and then adds its
 * views below. As nothing here reacts to taps, no subclass of Sheet is needed.
 */
#include "platform/ui/label.h"
#include "platform_utils/images/resource_loader.h"
#include "platform_utils/text/distance_formatter.h"
#include "platform_utils/views/animated_gif_image_view.h"
#include "platform_utils/views/layout_constraint_parser.h"
#include "platform_utils/views/snapshot_animation_component.h"
#include "platform_utils/views/styled_text.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/typography.h"

namespace dulm::gallery {

namespace {

// The frame may be left out when constraints will place the field, as in showEquations;
// showSnapshots passes one.
std::shared_ptr<UILabel> namedField(const std::string& name, const std::shared_ptr<BWLColorGroup>& colors, const CGRect& frame = {}) {
    const auto field = make<UILabel>(frame);
    field->setText(name);
    field->setFont(NRVTypography::captionFont());
    field->setTextAlignment(NSTextAlignmentCenter);
    field->setTextColor(UIColor::whiteColor());
    field->setBackgroundColor(colors->regularColor());
    return field;
}

/// One card twice: the live margin of the second is changed afterwards.
void showEquations(Sheet& sheet) {
    sheet.heading("Equations");
    // Both cards are laid out with a margin of 4. The first is then set to 4 again and stays as it
    // was, for comparison with the second.
    for (const double laterMargin : {4, 14}) {
        const auto card = make<UIView>(CGRect(0, 0, 160, 96));
        card->setBackgroundColor(UIColor::colorWithWhite(0.88));
        const auto icon = namedField("icon", BWLColorGroup::quembaBlueColors());
        const auto title = namedField("title", BWLColorGroup::quembaGreenColors());
        const auto half = namedField("half", BWLColorGroup::quembaRedColors());
        for (const auto& part : {icon, title, half}) {
            // Otherwise the autoresizing mask would turn into constraints of its own, which would
            // clash with the equations.
            part->setTranslatesAutoresizingMaskIntoConstraints(false);
            card->addSubview(part);
        }
        const auto margin = VRNLayoutConstant::layoutConstantWithValue(4);
        // The parts are already in the card, as constraints between views need a common ancestor.
        // With a margin of 4, the icon sits at (4, 4), the title spans 48 to 156, and the half is
        // 80 wide with its bottom at 92. With 14, the icon sits at (14, 14), the title spans 68 to
        // 146, and the bottom of the half is at 82. These numbers are for a left-to-right layout.
        card->addConstraints(VRNLayoutConstraintParser::constraintsWithEquations(
            {"icon.size = 40", "icon.top = super.top + margin", "icon.leading = super.leading + margin", "title.centerY = icon.centerY",
             "title.leading = icon.trailing + margin", "title.trailing = super.trailing - margin", "half.width = .5 * super.width",
             "half.centerX = super.centerX", "half.bottom = super.bottom - margin"},
            {{"icon", icon}, {"title", title}, {"half", half}}, {{"margin", margin}}));
        // Set after the constraints exist, since the point is that they follow the constant.
        margin->value = laterMargin;
        sheet.add(card);
    }
}

void showStyledText(Sheet& sheet) {
    sheet.heading("Styled text and distances");
    const auto text =
        VRNAttributedString::attributedStringWithHTML("Plain, <b>bold</b> and <i>italic</i> words in a line", UIFont::systemFontOfSize(15));
    // The same text goes into ever narrower strips of one height, to show how it copes with lack
    // of room. The grey ground makes the edges of a strip visible.
    for (const double width : {320, 170, 70}) {
        CGContext context({width, 20}, UIScreen::mainScreen().scale());
        context.fill(CGRect(0, 0, width, 20), UIColor::colorWithWhite(0.92));
        text->drawInRect(context, CGRect(0, 0, width, 20));
        sheet.add(make<UIImageView>(context.image()));
    }
    sheet.endRow();
    for (const bool metric : {true, false}) {
        const auto formatter = make<VRNDistanceFormatter>(NSLocale::currentLocale(), metric);
        // The distances range from a few steps to 10,000 km. 1600 metres is a little less than a
        // mile, which is about 1609.
        for (const double meters : {57.8, 1600.0, 1e7})
            sheet.addText(formatter->formatMetersAsString(meters), NRVTypography::body1Font(), NRVTypography::body1FontOpacity());
        sheet.endRow(Sheet::gap / 2);
    }
}

/// One that plays, and one that was stopped.
void showFilms(Sheet& sheet) {
    sheet.heading("Animated pictures");
    const std::string path = VRNResourceLoader::sharedLoaderForBundleNamed("Gallery")->pathForResourceNamed("orbit.gif").value_or("");
    for (const bool plays : {true, false}) {
        const auto view = make<VRNAnimatedGIFImageView>();
        view->setImage(VRNAnimatedImage::imageWithContentsOfFile(path));
        if (!plays) view->stopAnimating();
        sheet.add(view);
    }
}

/// A view with a shadow: itself, its snapshot grown and faded half way, and the snapshot of just its middle.
void showSnapshots(Sheet& sheet) {
    enum Shown { Itself, HalfWay, Middle };
    sheet.heading("Snapshots");
    // Each pass gets a stage and a view of its own, so the three states stand side by side.
    for (const Shown shown : {Itself, HalfWay, Middle}) {
        const auto stage = make<UIView>(CGRect(0, 0, 100, 64));
        const auto view = namedField("snapshot", BWLColorGroup::quembaBlueColors(), CGRect(15, 12, 70, 40));
        view->layer()->setShadowOpacity(0.6);
        view->layer()->setShadowOffset({0, 2});
        stage->addSubview(view);
        sheet.add(stage);
        if (shown == Itself) continue;

        const auto component = make<VRNViewSnapshotAnimationComponent>(view, stage);
        // The view is 70 by 40, so this leaves 15 at either side and 10 above and below. It is set
        // before prepareForAnimation, which makes use of the component's settings.
        if (shown == Middle) component->snapshotBounds = CGRect(15, 10, 40, 20);
        // Half way, at 0.5, the factor is 1.25: the snapshot measures 87.5 by 50 with an alpha of
        // 0.5. At 1 it would be 105 by 60 and invisible.
        component->animator = [](auto& snapshot, double progress) {
            snapshot.setBounds(CGRect(0, 0, 70 * (1 + progress / 2), 40 * (1 + progress / 2)));
            snapshot.setAlpha(1 - progress);
        };
        component->prepareForAnimation();
        // No animation runs here; the progress is set once and left. The middle piece gets no
        // progress and stays as it was prepared.
        if (shown == HalfWay) component->updateProgress(0.5);
    }
}

}  // namespace

Page utilitiesPage() {
    const auto sheet = make<Sheet>();
    showEquations(*sheet);
    showStyledText(*sheet);
    showFilms(*sheet);
    showSnapshots(*sheet);
    return sheet;
}

}  // namespace dulm::gallery
