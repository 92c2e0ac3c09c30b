#pragma once
#include "platform/ui/view_controller.h"

namespace dulm::gallery {

// A page is a file of this folder with one function, and a line in the table of gallery.cc, which gives it its title.

using Page = std::shared_ptr<UIViewController>;

Page looksPage();
Page controlsPage();
Page screensPage();
Page tablePage();
Page collectionPage();
Page formPage();
Page utilitiesPage();

}  // namespace dulm::gallery
