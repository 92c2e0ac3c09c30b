#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "net/base/log/net_log.h"

namespace net {

/// The header lines of a request, in the order in which they go out. A name is found whatever its case, and stands there once.
class HttpRequestHeaders {
public:
    struct HeaderKeyValuePair {
        std::string name, value;
        friend bool operator==(const HeaderKeyValuePair&, const HeaderKeyValuePair&) = default;
    };
    using HeaderVector = std::vector<HeaderKeyValuePair>;

    bool HasHeader(std::string_view name) const { return LocateHeader(name) != headers_.end(); }
    bool FindHeaderValue(std::string_view name, std::string& value) const;  // a failure leaves the value alone
    /// A name that is there keeps its place and its spelling.
    void PutHeader(std::string_view name, std::string_view value);
    void PutHeaderIfAbsent(std::string_view name, std::string_view value);
    void DropHeader(std::string_view name);
    void RemoveAll() { headers_.clear(); }
    void AbsorbFrom(const HttpRequestHeaders& other);  // puts each of the other's

    bool empty() const { return headers_.empty(); }
    HeaderVector::const_iterator begin() const { return headers_.begin(); }
    HeaderVector::const_iterator end() const { return headers_.end(); }

    /// As they are sent, with the empty line behind them.
    std::string FormatAsText() const;
    /// For the event log, without secrets that its observer may not see.
    DictValue MakeLogParameters(std::string_view request_line, NetLogDetailLevel detail_level) const;

    friend bool operator==(const HttpRequestHeaders&, const HttpRequestHeaders&) = default;

private:
    HeaderVector::const_iterator LocateHeader(std::string_view name) const;
    HeaderVector headers_;
};

}  // namespace net
