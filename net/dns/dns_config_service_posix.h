#pragma once
#include "net/dns/dns_config_service.h"
#include "net/dns/resolver_state.h"
#include "net/runtime/files/file_path_watcher.h"

namespace net {

class SerialWorker;

/// Reads the system's resolver settings and hosts file on the worker pool. A phone doesn't tell when the settings change, so every report
/// is an empty configuration: all that it says is that something has changed, at the start or in the hosts file. Lives on a thread with a
/// loop of the type kLoopIO.
class DnsConfigServicePosix : public DnsConfigService {
public:
    using ReadSettings = std::function<ResolverStateResult(DnsSettings&)>;
    explicit DnsConfigServicePosix(FilePath hosts_path = FilePath("/etc/hosts"), ReadSettings read_settings = ReadResolverState);
    ~DnsConfigServicePosix() override;

private:
    class ResolverStateReader;
    class HostsFileReader;
    bool StartWatch() override;
    void ReadAll() override;
    void HostsFileChanged(bool watch_has_failed);

    const FilePath hosts_path_;
    const std::shared_ptr<SerialWorker> settings_reader_, hosts_reader_;
    FilePathWatcher hosts_watcher_;
};

}  // namespace net
