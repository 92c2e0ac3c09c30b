#include "app/application_module.h"

#include "app/accounts.h"
#include "app/bundle_images.h"

namespace dulm {

void JEUApplicationModule::configure() {
    bindProtocol<BXRUserIdentity, BXEQuembaUserIdentity>();
    bindSingleton<BundleImages>();
    bindProtocol<BXRBundleImages, BundleImages>();
}

}  // namespace dulm
