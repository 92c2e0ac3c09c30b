#pragma once
#include "platform/dispatch/process.h"
#include "platform/url/url.h"

namespace dulm {

/// Whoever edits a container can try it on a phone before it is published: a link makes the phone fetch that version, and keep nothing
/// of it, until a second link or the end of the process. One container at a time. For any thread.
class TAGPreviewManager : public NSObject {
public:
    static TAGPreviewManager& instance() { return shared<TAGPreviewManager>(); }

    /// False, and nothing changes, unless the link begins a preview or ends that of the last previewed container.
    bool generatePreviewDataForUrl(const NSURL& url);
    void clear();

    std::optional<std::string> containerId() const;  // of the last link that was accepted
    /// What to ask the container service for in place of the usual path; none unless this container is being previewed.
    std::optional<std::string> buwoUrlPath(const std::string& containerId) const;
    bool isPreviewingContainer(const std::string& containerId) const { return buwoUrlPath(containerId).has_value(); }

    /// For logs: a preview's link and its requests hold the code that admits to it.
    static std::string withoutAuthorization(std::string_view url);

private:
    mutable std::mutex mutex_;  // a leaf
    std::optional<std::string> containerId_, buwoUrlPath_;
};

}  // namespace dulm
