#include "net/url_request/url_request_context_getter.h"

namespace net {

void URLRequestContextGetter::OnDestruct(URLRequestContextGetter* getter) {
    std::shared_ptr<URLRequestContextGetter> owned(getter);
    const auto runner = getter->NetworkTaskRunner();
    if (runner && !runner->RunsTasksOnCurrentThread()) runner->DeleteSoon(std::move(owned));
}

}  // namespace net
