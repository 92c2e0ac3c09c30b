/*
 * Offers to save the image under a long press. The press gives a point, a script run in the page
 * turns it into the image's address, and a sheet offers the saving, as a popover on tablets. Once
 * the user agrees, a separate screen follows the fetch and then the save through four handlers.
 * The script answers later, so its callback holds this controller weakly.
 */
#include "app/screens/browser/save_image_view_controller.h"
#include "app/screens/browser/web_view_controller.h"
#include "platform/system/phone_user.h"
#include "platform/text/strings_table.h"
#include "ui/framework/kit_additions/shortcuts.h"
#include "ui/framework/photos/camera_roll_saver.h"
#include "ui/kit/dialogs/popovers/popover_action_sheet.h"

namespace dulm {

// Takes the view's width, then x and y, in that order. The scale turns points of the view into
// units of the page: with a view 400 wide and an innerWidth of 800 it is 2, so (100, 50) asks for
// the element at (200, 100).
constexpr const char* imageAtPoint =
    "(function() {   var scale = window.innerWidth / %f;   var elt = document.elementFromPoint(%f * scale, %f * scale);   if (elt && "
    "elt.tagName && elt.tagName.toLowerCase() == 'img') {     return elt.src;   } else {     return '';   } })()";
constexpr unsigned anyArrowDirection = 15;

void JEUWebViewController::longPressOnImage(UIGestureRecognizer& recognizer) {
    // The recognizer also reports movement and the end of the press; without this check one press
    // would ask the page several times.
    if (recognizer.state() != UIGestureRecognizerStateBegan) return;
    const CGPoint point = recognizer.locationInView(older_.get());
    const auto answer = [this, point](const Value& image, const NSError&) {
        const NSURL url = NSURL::fromString(image.string());
        // An answer that makes no URL ends here, before any sheet is shown or marked as visible.
        if (!url) return;
        presentSaveImageActionSheet(url, point);
        actionSheetVisible_ = true;
    };
    webView()->jeu_evaluateJavaScript(format(imageAtPoint, older_->frame().width, point.x, point.y), weakly(this, answer));
}

void JEUWebViewController::presentSaveImageActionSheet(const NSURL& image, CGPoint atPoint) {
    const FUEModalViewAction save{.title = localizedStringForKey("SAVE_IMAGE", "Save image"),
                                  .block = Job(forSamePerson(this, [this, image] { saveImage(image); }))};
    if (DeviceIsTablet()) {
        const auto sheet = make<FUEPopoverActionSheet>();
        sheet->delegate = weak(this);
        sheet->addAction(save);
        // The popover needs a view to point at, so a tiny one is put at the finger. The point was
        // measured in older_, so the view has to go there too, and it takes no touches from the
        // page.
        const auto target = make<UIView>(CGRect(atPoint.x - 3, atPoint.y - 3, 1, 1));
        target->setUserInteractionEnabled(false);
        older_->addSubview(target);
        return sheet->showPointingAtView(target, anyArrowDirection);
    }
    const auto sheet = jeu_actionSheet();
    sheet->delegate = weak(this);
    sheet->addMessage(localizedStringForKey("IMAGES_DISCLAIMER", "Images may be subject to copyright."));
    sheet->addAction(save);
    sheet->show();
}

void JEUWebViewController::saveImage(const NSURL& url) {
    if (!imageFetcher_) imageFetcher_ = make<VRNNetworkImageFetcher>();  // keeps none: they are this user's
    const auto screen = JEUSaveImageViewController::saveImageViewController();
    // The handlers capture the screen by shared pointer and nothing of this controller, so the
    // screen lives as long as they do.
    JEUCameraRollSaver::cameraRollSaver()->saveImageURL(
        url, *imageFetcher_,
        {.imageFetchInitiationHandler = [screen] { screen->displayFetchStarted(); },
         .imageFetchCompletionHandler =
             [screen](bool succeeded, auto&) { succeeded ? screen->displayFetchCompleted() : screen->displayFetchFailedError(); },
         .imageSaveInitiationHandler = [screen] { screen->displaySaveStarted(); },
         .imageSaveCompletionHandler =
             [screen](auto&, const NSError& error) {
                 error ? screen->displaySaveFailedWithError(error) : screen->displaySaveCompleted();
             }});
}

}  // namespace dulm
