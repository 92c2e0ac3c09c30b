#pragma once
#include <optional>
#include <string>

#include "net/base/log/net_log.h"
#include "net/runtime/files/file.h"

namespace net {

/// What a log file is told of a request context.
class NetLogStateSource {
public:
    virtual ~NetLogStateSource() = default;
    /// Gives the observer an entry for everything that began before the log did and is still under way.
    virtual void AddEntriesForActiveObjects(NetLogObserverBase& observer, NetLogDetailLevel detail_level) const = 0;
    virtual DictValue DescribeState() const = 0;
};

/// The tables without which no entry can be read: the codes of events, sources, phases and errors. Layers above add their own.
DictValue BuildBasicNetLogConstants();

/// Writes a log's entries into a file, as one JSON document:
///
///     {"constants": {…},
///     "events": [
///     {…},
///     {…}],"tabInfo": {…}
///     }
///
/// It is begun and ended on one thread; entries are written by the threads that add them. A full disk cuts the document short.
class NetLogFileWriter : public NetLogObserverBase {
public:
    ~NetLogFileWriter() override;

    void SetCaptureLevel(NetLogDetailLevel level) { capture_level_ = level; }  // from the next beginning on
    /// Without constants, the basic ones. The context may be null. A file that it was still writing is left as it stands.
    void BeginLog(NetLog& net_log, File file, std::optional<DictValue> constants, const NetLogStateSource* context);
    void EndLog(const NetLogStateSource* context);

    void OnAddEntry(const NetLogEntry& entry) override;

private:
    void Detach();
    void Append(DictValue value);
    void WritePending();
    void Close();

    File file_;
    std::string pending_;
    NetLogDetailLevel capture_level_;
    bool added_events_ = false;
};

}  // namespace net
