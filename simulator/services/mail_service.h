#pragma once
#include <set>

#include "simulator/services/json_rpc_service.h"

namespace dulm::services {

/// Mail: lists, shows, labels, throws away and sends messages. The sample user has a few; what is sent goes nowhere but under "SENT".
class MailService : public JSONRPCService {
public:
    explicit MailService(Services& all);
    /// Puts an unread message into that user's inbox, and answers its ID.
    std::string deliver(const std::string& email, const std::string& from, const std::string& subject, const std::string& text);
    int timesSent(const std::string& subject) const;  // by anybody
    Value report() const override;                    // each message's labels, by its ID

private:
    struct Message {
        std::string owner, identifier, thread;
        std::string raw;  // header lines, an empty line, the text
        std::set<std::string> labels;
    };

    bool knowsVersion(const std::string& apiVersion) const override { return apiVersion == "v1" || apiVersion.starts_with("v1beta1_"); }
    Result<Value> call(const std::string& email, const std::string& method, const Value& params) override;
    Result<Value> list(const std::string& email, const Value& params) const;
    Result<Value> send(const std::string& email, const Value& message);
    static Result<Value> shown(const Message& message, const std::string& form);
    static Result<Value> relabel(Message& message, const Value& added, const Value& removed);
    Message& store(Message message);

    std::vector<Message> messages_;  // the oldest first
};

}  // namespace dulm::services
