#include "ui/kit/dialogs/messages/refused_wish.h"

#include "platform/storage/last_refusal.h"
#include "platform/text/strings_table.h"
#include "ui/kit/dialogs/messages/hud_manager.h"

namespace dulm {

constexpr double secondsToReadOfRefusal = 8;

static std::string reasonOfRefusal() {
    return wasRefusedForWantOfRoom() ? localizedStringForKey("DISK_IS_FULL", "There is no room on the phone.")
                                     : localizedStringForKey("DISK_REFUSES", "The phone can't save anything now.");
}

static std::string fateOfRefusedWish(RefusedWish wish) {
    switch (wish) {
        case RefusedWish::IsLost:
            return "";
        case RefusedWish::IsDone:
            return localizedStringForKey("REFUSED_WISH_IS_DONE", "This is done all the same.");
        case RefusedWish::ComesLater:
            return localizedStringForKey("REFUSED_WISH_COMES_LATER", "This will be done once it can be saved.");
        case RefusedWish::EndsWithProgram:
            return localizedStringForKey("REFUSED_WISH_ENDS", "This is lost if it can't be saved before the app ends.");
    }
    return "";
}

std::string textOfRefusedWish(RefusedWish wish) {
    const std::string fate = fateOfRefusedWish(wish);
    return fate.empty() ? reasonOfRefusal() : reasonOfRefusal() + " " + fate;
}

void tellOfRefusedWish(RefusedWish wish) {
    const auto message = FUEHUDMessage::messageWithText(textOfRefusedWish(wish));
    message->category = "refused by the disk";
    message->setDuration(secondsToReadOfRefusal);
    FUEHUDManager::showMessage(message);
}

}  // namespace dulm
