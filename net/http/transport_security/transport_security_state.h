#pragma once
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "net/http/transport_security/preload_list.h"
#include "net/runtime/time.h"
#include "net/ssl/ssl_client_socket.h"

namespace net {

/// Which hosts insist on safe connections, and on which keys: what they have said in their responses, and what a list says of those that
/// nobody has met yet. Of a host and the domains above it, the nearest that is known decides. Lives on the network thread, and forgets
/// everything with its process.
class TransportSecurityState : public PublicKeyPins {
public:
    enum class UpgradeMode { kForceHttps, kDefault };

    struct HstsEntry {
        Time last_observed, expiry;
        UpgradeMode upgrade_mode = UpgradeMode::kForceHttps;
        bool include_subdomains = false;
        std::string domain;  // to which it belongs; only in answers
    };
    struct PinEntry {
        Time last_observed, expiry;
        HashValueVector accepted, rejected;  // of public keys
        bool include_subdomains = false;
        std::string domain;

        bool HasPins() const { return !accepted.empty() || !rejected.empty(); }
        /// False when the chain has none of the accepted keys, or a rejected one; then the text goes on with the reason.
        bool CheckChain(const HashValueVector& chain_hashes, std::string& failure_log) const;
    };

    explicit TransportSecurityState(PreloadList preloaded = {}) : preloaded_(std::move(preloaded)) {}

    bool MustUpgradeToHttps(const std::string& host);
    /// Whether the user may not go on with a certificate that is in error.
    bool ErrorsAreFatal(const std::string& host);
    bool HostHasPins(const std::string& host);
    /// Chains that end in an authority that was added on this phone always pass.
    bool VerifyPublicKeyPins(const std::string& host, bool is_issued_by_known_root, const HashValueVector& hashes,
                             std::string& failure_log) override;

    // From a safe response. False when the header isn't valid.
    bool ApplyHstsHeader(const std::string& host, std::string_view value);
    bool ApplyPinsHeader(const std::string& host, std::string_view value, const SSLInfo& ssl_info);

    // In place of what was there. An entry that asks for nothing only removes that. Names that are none are passed over.
    void PutHstsEntry(const std::string& host, HstsEntry entry);
    void PutPinEntry(const std::string& host, PinEntry entry);

    bool LookupDynamicHsts(const std::string& host, HstsEntry& entry) { return LookupDynamic(hsts_, host, entry); }
    bool LookupDynamicPins(const std::string& host, PinEntry& entry) { return LookupDynamic(pins_, host, entry); }
    bool LookupPreloaded(const std::string& host, HstsEntry& hsts, PinEntry& pins) const;

    /// Called after every change of what hosts have said.
    void set_change_listener(std::function<void()> listener) { change_listener_ = std::move(listener); }
    /// Without, the list gives no pins: they must be as new as the program.
    void set_preloaded_pins_enabled(bool enabled) { are_preloaded_pins_enabled_ = enabled; }

private:
    template <class Entry>
    using EntriesByHost = std::map<std::string, Entry>;  // by the SHA-256 digest of the host's name

    template <class Entry>
    bool LookupDynamic(EntriesByHost<Entry>& entries, const std::string& host, Entry& result);
    template <class Entry>
    void Put(EntriesByHost<Entry>& entries, const std::string& host, Entry entry, bool asks_for_nothing);
    bool CheckPinsForHost(const std::string& host, const HashValueVector& hashes, std::string& failure_log);
    std::optional<PreloadRecord> FindPreloaded(const std::string& host, std::string& domain) const;
    void NoteChange() const;

    EntriesByHost<HstsEntry> hsts_;
    EntriesByHost<PinEntry> pins_;
    const PreloadList preloaded_;
    std::function<void()> change_listener_;
    bool are_preloaded_pins_enabled_ = false;
};

}  // namespace net
