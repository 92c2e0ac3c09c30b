#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/base/object.h"

namespace dulm {

/// The address of a data item: "dulm://1a2b3c4d/calendar/instances/3" is the item "instances/3" of the application
/// "calendar", written by the node 1a2b3c4d. Without a node it is "/calendar/instances/3".
class BXRPath : public NSObject {
public:
    using Ref = std::shared_ptr<BXRPath>;
    /// Null when the text is no such address.
    static std::shared_ptr<BXRPath> pathWithString(std::string_view text);
    BXRPath(std::string nodeId, std::string app, std::vector<std::string> data)
        : nodeId_(std::move(nodeId)), app_(std::move(app)), data_(std::move(data)) {}

    const std::string& nodeId() const { return nodeId_; }  // empty when there is none
    void setNodeId(std::string nodeId) { nodeId_ = std::move(nodeId); }
    const std::string& app() const { return app_; }
    void setApp(std::string app) { app_ = std::move(app); }
    virtual std::vector<std::string> data() const { return data_; }
    void setData(std::vector<std::string> data) { data_ = std::move(data); }
    std::string firstDataComponent() const;  // empty when there is none
    std::string stringValue() const;         // the parts as they are: nothing gets escaped
    std::string description() const override;

private:
    std::string nodeId_, app_;
    std::vector<std::string> data_;
};

/// The address of a notification that one node passes on to another. Its one data component holds who posted it.
class BXRStreamPath : public BXRPath {
public:
    static std::shared_ptr<BXRStreamPath> pathWithString(std::string_view text);
    BXRStreamPath(std::string nodeId, std::string app, std::string streamNodeId, std::string streamApp, int32_t streamNotificationId,
                  std::optional<std::string> streamTag)
        : BXRPath(std::move(nodeId), std::move(app), {}),
          streamNodeId(std::move(streamNodeId)),
          streamApp(std::move(streamApp)),
          streamNotificationId(streamNotificationId),
          streamTag(std::move(streamTag)) {}

    std::string streamNodeId, streamApp;
    int32_t streamNotificationId;
    std::optional<std::string> streamTag;
    std::vector<std::string> data() const override;
};

/// What stands behind the host of an address, unescaped: "/calendar/instances/3". None when the text is no address.
std::optional<std::string> pathOfURI(std::string_view uri);

}  // namespace dulm
