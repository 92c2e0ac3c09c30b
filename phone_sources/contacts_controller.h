#pragma once
#include "platform/base/retry.h"
#include "platform/system/address_book.h"

namespace dulm {

/// Keeps the address book on the watch: everybody who has a name, and a number or an address. Lives on the main thread.
class BXEContactsController : public NSObject {
public:
    void syncContactsIfNecessary();  // when a watch is paired; and from then on, whenever the address book may have changed

private:
    void synchronise();

    const std::shared_ptr<ABAddressBook> addressBook_ = make<ABAddressBook>();
    uint64_t readings_ = 0;  // only the last one counts
    Retry retry_{Retry::disk};
};

}  // namespace dulm
