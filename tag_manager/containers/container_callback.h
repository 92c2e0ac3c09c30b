#pragma once
#include <memory>

namespace dulm {

class TAGContainer;

enum class TAGRefreshType { Saved = 0, Network = 1 };
enum class TAGRefreshFailure { NoSavedContainer = 0, IoError = 1, NoNetwork = 2, NetworkError = 3, ServerError = 4, UnknownError = 5 };

/// Hears of every attempt to bring a container up to date, with no lock held. All calls come on the main queue, but for the
/// beginning of the saved version's.
class TAGContainerCallback {
public:
    using Container = std::shared_ptr<TAGContainer>;

    virtual ~TAGContainerCallback() = default;
    virtual void containerRefreshBegin(const Container&, TAGRefreshType) {}
    virtual void containerRefreshSuccess(const Container& container, TAGRefreshType refreshType) = 0;
    virtual void containerRefreshFailure(const Container& container, TAGRefreshFailure failure, TAGRefreshType refreshType) = 0;
};

/// Hears, once, that the container which it asked TAGContainerOpener for can be used.
class TAGContainerOpenerNotifier {
public:
    virtual ~TAGContainerOpenerNotifier() = default;
    virtual void containerAvailable(const std::shared_ptr<TAGContainer>& container) = 0;
};

}  // namespace dulm
