/*
 * Reads a hosts file into a table from name and family to address. `ParseHostsFile` checks the
 * size and loads the text, `ParseHostsText` cuts it into lines, and a `HostsParser` that lives for
 * the whole text adds the entries.
 */
#include "net/dns/dns_hosts.h"

#include "net/runtime/files/file_util.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/strings.h"

namespace net {
namespace {

constexpr int64_t kLargestHostsFileBytes = 32 << 20;
const HistogramSite kHostsSize = HistogramSite::Counts("AsyncDNS.HostsSize");

class HostsParser {
public:
    explicit HostsParser(DnsHosts& hosts) : hosts_(hosts) {}

    /// A carriage return begins a new entry, but ends neither a comment nor what is skipped after a bad address.
    void ParseLine(std::string_view line) {
        for (TextTokenizer entries(line.substr(0, line.find('#')), "\r"); entries.Next();) {
            TextTokenizer words(entries.Token(), " \t,");
            if (!words.Next()) continue;
            // Leaves the whole line, not just this entry. For a good address, `try_emplace` keeps
            // what an earlier line said about the same name and family.
            if (!TakeAddress(words.Token())) return;
            while (words.Next()) hosts_.try_emplace({lowercaseAscii(words.Token()), AddressFamilyOfIPNumber(address_)}, address_);
        }
    }

private:
    bool TakeAddress(std::string_view text) {
        if (text == address_text_) return true;  // files that block advertising repeat one address thousands of times
        if (!ParseIPLiteral(text, address_)) return false;
        address_text_ = text;
        return true;
    }

    DnsHosts& hosts_;
    // Points into the text being parsed, which therefore has to outlive the parser.
    std::string_view address_text_;
    IPAddressNumber address_;
};

}  // namespace

void ParseHostsText(std::string_view text, DnsHosts& hosts) {
    HostsParser parser(hosts);
    for (TextTokenizer lines(text, "\n"); lines.Next();) parser.ParseLine(lines.Token());
}

bool ParseHostsFile(const FilePath& path, DnsHosts& hosts) {
    // Cleared first, so that each early return leaves an empty table.
    hosts.clear();
    if (!PathExists(path)) return true;
    int64_t size = 0;
    if (!GetFileSize(path, size)) return false;
    kHostsSize.Add(size);
    std::string text;
    // The limit is passed on to the read as well, since the file can grow after its size was
    // taken.
    if (size > kLargestHostsFileBytes || !ReadFileToString(path, &text, kLargestHostsFileBytes)) return false;
    ParseHostsText(text, hosts);
    return true;
}

}  // namespace net
