#include "app/application_module.h"

#include "app/bundle_images.h"

namespace dulm {

void JEUApplicationModule::configure() {
    bindSingleton<BundleImages>();
    bindProtocol<BXRBundleImages, BundleImages>();
}

}  // namespace dulm
