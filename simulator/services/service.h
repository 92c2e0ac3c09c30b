#pragma once
#include <map>

#include "platform/url/server/server.h"

namespace dulm::services {

class Services;
using Parameters = std::map<std::string, std::string>;

/// "a=1&b=x+y", unescaped. Of two with one name the last counts.
Parameters parametersFrom(std::string_view text);

/// What a service is asked. A body that came compressed is unpacked already.
struct Request : ServerRequest {
    explicit Request(ServerRequest heard);

    std::string path;  // as it was sent, without the query
    Parameters query;
    Parameters form() const { return parametersFrom(body); }
    Value json() const;  // null when the body is none
    std::optional<std::string> bearerToken() const;
    std::optional<std::string> cookie(std::string_view name) const;
};

ServerAnswer textAnswer(int status, std::string text, std::string type = "text/plain; charset=utf-8");
ServerAnswer jsonAnswer(int status, const Value& json);

/// What a service does wrong when it is told to.
struct Fault {
    enum Kind {
        Refuse,      // answers with `status`, and does nothing else
        Ignore,      // does nothing and never answers
        Delay,       // does its work, and answers after `delay`
        Garble,      // does its work, and answers with a damaged body
        LoseAnswer,  // does its work, and the connection is lost
        Mislead,     // does its work, and answers in the right form what isn't so (nonsense.h)
    };
    Kind kind = Refuse;
    int times = 1;
    int status = 503;
    Duration delay = 5s;
    std::string path;  // only for paths that begin so
};

/// One of the maker's web services. See README.md.
class Service : public NSObject {
public:
    Service(Services& all, std::string name) : name(std::move(name)), all_(all) {}
    const std::string name;

    virtual bool serves(const Request& request) const = 0;
    virtual ServerAnswer answer(const Request& request) = 0;
    /// What it has seen or holds, as JSON can carry it.
    virtual Value report() const { return Dictionary(); }
    /// What accounts have told it and phones go on believing, as a property list can hold it: the next process begins with that.
    virtual Value kept() const { return {}; }
    virtual void restore(const Value&) {}  // raises when it is damaged

    void misbehave(Fault fault) { faults_.push_back(std::move(fault)); }  // after those that it was told before
    void behave() { faults_.clear(); }
    std::optional<Fault> takeFault(const Request& request);

protected:
    Services& all() const { return all_; }
    void say(const std::string& what) const;

private:
    Services& all_;
    std::vector<Fault> faults_;
};

}  // namespace dulm::services
