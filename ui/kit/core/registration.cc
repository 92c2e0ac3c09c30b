/*
 * Hooks the kit into shared services at startup, by calls whose results are dropped.
 */
#include "ui/kit/core/registration.h"

#include "platform/storage/keyed_archive.h"
#include "ui/kit/core/button.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/keyboard_watcher.h"
#include "ui/kit/core/typography.h"

namespace dulm {

void registerKitClasses() {
    NRVTypography::registerFontLoader([] { return strong(&NRVFenlixFontLoader::sharedInstance()); });
    NSKeyedUnarchiver::setClass("BWLColorGroup", BWLColorGroup::decode);
    NSKeyedUnarchiver::setClass<BWLButton>({"BWLButton"});
    // Called for its side effect: the shared watcher exists from here on.
    FUEKeyboardWatcher::sharedKeyboardWatcher();
}

}  // namespace dulm
