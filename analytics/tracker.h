#pragma once
#include "analytics/util.h"

namespace dulm {

/// Sends hits under one tracking id, and adds to each the parameters that it keeps. `DZW` makes them. Any thread may call one, and
/// only `get` of a computed parameter ever waits.
class DZWTracker {
public:
    virtual ~DZWTracker() = default;
    virtual void set(const std::string& parameterName, const DZWText& value) = 0;  // for all later hits
    virtual DZWText get(const std::string& parameterName) = 0;
    virtual void send(const Dictionary& hit) = 0;
    virtual std::string name() const = 0;
    /// Whether hits may carry the advertising identifier.
    virtual bool allowIDFACollection() const = 0;
    virtual void setAllowIDFACollection(bool allow) = 0;

    // The same for the library's own calls, which leave no usage mark.
    virtual void dzw_set(const std::string& parameterName, const DZWText& value) { set(parameterName, value); }
    virtual void dzw_send(const Dictionary& hit) { send(hit); }
};

enum class DZWDispatchResult {
    NoData,  // no hits, no network, or a request is under way already
    Good,    // some hits are done with; more may wait
    Error,
};
using DZWDispatchHandler = std::function<void(DZWDispatchResult)>;

}  // namespace dulm
