#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/base/geometry.h"
#include "platform/graphics/font.h"
#include "platform/graphics/image.h"
#include "platform/system/bundle.h"
#include "platform/ui/button.h"

namespace dulm {

/// The pictures, texts, fonts and colours of the kit. Every area of it keeps its own in a folder among the program's resources
/// ("QuembaKitCore.bundle"), with a table of texts of the same name. Lives on the main thread.
class FUEResources : public NSObject {
public:
    static FUEResources& sharedInstance() { return shared<FUEResources>(); }

    static std::string bundlePathWithName(const std::string& name);
    std::shared_ptr<NSBundle> bundleWithName(const std::string& name) const;  // null when there is none

    /// Null when there is no such picture. Without a bundle it is one of the program's own.
    std::shared_ptr<UIImage> imageWithResourceName(const std::string& name, const std::string& bundleName = "") const;
    std::shared_ptr<UIImage> imageWithResourceName(const std::string& name, const std::string& bundleName, const UIColor& tintColor) const;
    static std::shared_ptr<UIImage> tintImage(const std::shared_ptr<UIImage>& image, const std::optional<UIColor>& withColor);
    /// A missing key gives the key itself, a missing bundle nothing.
    std::optional<std::string> stringForKey(const std::string& key, const std::string& bundleName) const;

    UIColor colorForHighlightState() const { return grey(224); }
    std::vector<UIColor> gradientColorsForHighlight() const { return {grey(224), grey(224)}; }
    std::vector<UIColor> gradientColorsForDarkHighlight() const { return {grey(85), grey(34)}; }

    /// These give a button what one of the operations below has for each state:
    /// `resources.applyImageSelector(&FUEResources::checkboxImageForState, *button)`.
    using ImageSelector = std::shared_ptr<UIImage> (FUEResources::*)(unsigned state) const;
    using ColorSelector = std::optional<UIColor> (FUEResources::*)(unsigned state) const;
    void applyImageSelector(ImageSelector selector, UIButton& toButton) const;
    void applyBackgroundImageSelector(ImageSelector selector, UIButton& toButton) const;
    void applyTitleColorSelector(ColorSelector selector, UIButton& toButton) const;

    UIFont fontWithName(const std::string& name, double size) const;  // the system's when there is none of that name
    UIFont textFontWithSize(double size) const { return fontWithName("HelveticaNeue", size); }
    UIFont lightTextFontWithSize(double size) const { return fontWithName("HelveticaNeue-Light", size); }
    UIFont mediumTextFontWithSize(double size) const { return fontWithName("HelveticaNeue-Medium", size); }
    UIFont boldTextFontWithSize(double size) const { return fontWithName("HelveticaNeue-Bold", size); }
    UIFont headerFontWithSize(double size) const { return fontWithName("HelveticaNeue-Medium", size); }

    // ---- The core's own

    std::shared_ptr<UIImage> coreImageWithResourceName(const std::string& name) const;
    std::optional<std::string> coreStringForID(int32_t stringID) const;  // the numbers that icons have; none for any other
    std::optional<std::string> accessibilityNavigateBackString() const { return coreStringForID(0); }

    std::shared_ptr<UIImage> cellDividerImage() const { return coreImageWithResourceName("cell_divider"); }
    std::shared_ptr<UIImage> cellDisclosureAccessoryImage() const { return coreImageWithResourceName("cell_disclosure_accessory"); }
    std::shared_ptr<UIImage> checkmarkImage() const { return coreImageWithResourceName("checkmark"); }
    std::shared_ptr<UIImage> cellBackgroundSelectedDarkImage() const;
    std::shared_ptr<UIImage> fadedVerticalDividerImage() const;

    // By control state; null for a state that has no picture of its own.
    std::shared_ptr<UIImage> checkboxImageForState(unsigned state) const;
    std::shared_ptr<UIImage> blueButtonBackgroundImageForState(unsigned state) const { return buttonBackground("button_blue", state); }
    std::shared_ptr<UIImage> redButtonBackgroundImageForState(unsigned state) const { return buttonBackground("button_red", state); }
    std::shared_ptr<UIImage> lightButtonBackgroundImageForState(unsigned state) const { return buttonBackground("button_light", state); }
    std::shared_ptr<UIImage> darkButtonBackgroundImageForState(unsigned state) const { return buttonBackground("button_dark", state); }
    std::shared_ptr<UIImage> buttonBackgroundImageNamed(const std::string& name) const;

    /// One point wide, to be stretched; kept for the next who asks.
    std::shared_ptr<UIImage> highlightedBackgroundForHeight(double height) const;

    UIFont actionButtonFont() const;
    UIFont cardTextFont() const;
    UIFont cardDetailTextFont() const;
    UIFont cardHeaderFont() const;
    double minimumCardHeaderFontSize() const { return 14; }

    UIColor backgroundColor() const { return grey(238); }
    UIColor darkTextColor() const { return grey(33); }
    UIColor mediumTextColor() const { return grey(85); }
    UIColor lightTextColor() const { return grey(153); }
    UIColor actionColor() const { return color(76, 144, 249); }
    UIColor editableTextColor() const { return actionColor(); }
    UIColor destructiveLabelColor() const { return color(225, 76, 65); }
    std::optional<UIColor> highlightedTextColor() const { return std::nullopt; }

    UIEdgeInsets cardContentPadding() const;

private:
    static UIColor color(int red, int green, int blue) { return UIColor::colorWithRed(red / 255.0, green / 255.0, blue / 255.0); }
    static UIColor grey(int level) { return color(level, level, level); }
    std::shared_ptr<UIImage> buttonBackground(const std::string& name, unsigned state) const;
};

}  // namespace dulm
