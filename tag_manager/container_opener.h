#pragma once
#include "tag_manager/tag_manager.h"

namespace dulm {

/// For those who would rather wait than be called.
class TAGContainerFuture : public NSObject, public TAGContainerOpenerNotifier {
public:
    std::shared_ptr<TAGContainer> get();  // turns this thread's loop until the container is there
    bool isDone() const { return container_.get() != nullptr; }

private:
    void containerAvailable(const std::shared_ptr<TAGContainer>& container) override { container_ = container; }

    Property<std::shared_ptr<TAGContainer>> container_;
};

/// Opens a container and tells, exactly once, when it is as good as was asked for, when the network has failed, or when the time has
/// run out: in the last two cases it may still be the default.
///
/// May be called on any thread. The notifier is held until then and is called on the main queue; at once, on the caller's thread, when
/// the container has been delivered before. Whoever opens a container that is being opened is told together with the first.
namespace TAGContainerOpener {

enum OpenType {
    PreferNonDefault = 0,  // a saved version of any age will do
    PreferFresh = 1,       // only one that was fetched in the last twelve hours
};

inline constexpr Duration defaultTimeout = 2s;

void openContainerWithId(const std::string& containerId, const std::shared_ptr<TAGManager>& tagManager, OpenType openType,
                         std::optional<Duration> timeout, std::shared_ptr<TAGContainerOpenerNotifier> notifier);
/// Null without an id or a manager.
std::shared_ptr<TAGContainerFuture> openContainerWithId(const std::string& containerId, const std::shared_ptr<TAGManager>& tagManager,
                                                        OpenType openType, std::optional<Duration> timeout = std::nullopt);

}  // namespace TAGContainerOpener

}  // namespace dulm
