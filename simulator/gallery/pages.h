#pragma once
#include "platform/ui/view_controller.h"

namespace dulm::gallery {

// A page is a file of this folder with one function, and a line in the table of gallery.cc, which gives it its title.

using Page = std::shared_ptr<UIViewController>;

/// Something that only shows after a tap or a drag, such as a dialog. It is played on a fresh page and gets a picture of its own.
struct Scene {
    std::string name;
    std::function<void(UIViewController& page)> play;  // with a `User`; it may let time pass
    Duration pictureAfter = 1s;                        // less catches a transition halfway
};
using Scenes = std::vector<Scene>;
Scene tapping(const std::vector<std::string>& names, Duration pictureAfter = 1s);     // one after the other, a second apart
Scene scrolling(const std::string& name, double points, Duration pictureAfter = 1s);  // taps, and then drags the content up and lets go

Page looksPage();
Page controlsPage();
Page screensPage();
Scenes screensScenes();
Page navigationPage();
Scenes navigationScenes();
Page statesPage();
Scenes statesScenes();
Page headerPage();
Scenes headerScenes();
Page dialogsPage();
Scenes dialogsScenes();
Page sheetsPage();
Scenes sheetsScenes();
Page sidePanelPage();
Scenes sidePanelScenes();
Page tablePage();
Page collectionPage();
Page rowsPage();
Scenes rowsScenes();
Page cardsPage();
Scenes cardsScenes();
Page accountsPage();
Scenes accountsScenes();
Page signedInPage();
Scenes signedInScenes();
Page settingsPage();
Scenes settingsScenes();
Page feedbackPage();
Scenes feedbackScenes();
Page formPage();
Page widgetsPage();
Scenes widgetsScenes();
Page noticesPage();
Scenes noticesScenes();
Page utilitiesPage();
Page voicePage();
Scenes voiceScenes();
Page webPage();
Scenes webScenes();

}  // namespace dulm::gallery
