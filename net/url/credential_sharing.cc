#include "net/url/credential_sharing.h"

namespace net {

bool MayShareCredentials(const QURL& meant_for, const QURL& with) {
    if (meant_for.OriginOnly() == with.OriginOnly()) return true;
    const bool is_upgrade =
        (meant_for.HasScheme("http") && with.HasScheme("https")) || (meant_for.HasScheme("ws") && with.HasScheme("wss"));
    return is_upgrade && !meant_for.Has(kPort) && !with.Has(kPort) && meant_for.Part(kHost) == with.Part(kHost);
}

}  // namespace net
