// Fetches a URL through the application's own network stack.
#include <cstdio>
#include <cstring>
#include <iostream>
#include <set>

#include "net/base/element_upload_stream.h"
#include "net/base/log/net_log_file_writer.h"
#include "net/cert/nss_http_client.h"
#include "net/cookies/in_memory_cookie_store.h"
#include "net/diagnostics/network_log_state.h"
#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/http/cache/http_cache.h"
#include "net/http/session/network_transaction_factory.h"
#include "net/http/session/standalone_session.h"
#include "net/runtime/command_line.h"
#include "net/runtime/logging.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/metrics/statistics_recorder.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_names.h"
#include "net/runtime/unicode.h"
#include "net/url_request/jobs/simple_job.h"
#include "net/url_request/url_request.h"
#include "net/url_request/url_request_certificate_fetcher.h"
#include "net/url_request/url_request_context.h"

using namespace net;

struct Order {
    QURL url;
    std::string method;
    HttpRequestHeaders headers;
    std::optional<std::string> body;
    std::string proxies, log_file, cache_folder;
    std::optional<AuthCredentials> credentials;
    bool shows_headers = false, ignores_certificates = false;
    int32_t count = 1;
};

static int Usage() {
    std::cerr << "usage: fetch-url [OPTION]... URL\n"
                 "  -X METHOD          instead of GET, or POST with a body\n"
                 "  -H 'NAME: VALUE'   a header of the request\n"
                 "  -d BODY            send this\n"
                 "  -x PROXIES         such as 'https://a:3128;socks5://b;direct://'; the next when one fails\n"
                 "  -u NAME:PASSWORD   for whoever asks\n"
                 "  -k                 whatever the server's certificate is like\n"
                 "  -i                 show the response's headers, too\n"
                 "  -n COUNT           so many times, one after the other\n"
                 "  -c FOLDER          keep there what may be kept, and use it\n"
                 "  -l FILE            write an event log, as JSON\n"
                 "  --trace-to-console[=CATEGORIES]  show each task that runs\n"
                 "  --verbose[=LEVEL]  say more on the way, and what was measured at the end\n";
    return 2;
}

static bool ReadOption(char option, const std::string& value, Order& order) {
    const size_t colon = value.find(':');
    switch (option) {
        case 'X':
            order.method = value;
            return true;
        case 'H':
            if (colon == 0 || colon == value.npos) return false;
            order.headers.PutHeader(value.substr(0, colon), TrimPieceCharacters(std::string_view(value).substr(colon + 1), " \t"));
            return true;
        case 'd':
            order.body = value;
            return true;
        case 'x':
            order.proxies = value;
            return true;
        case 'u':
            order.credentials = AuthCredentials();
            return ConvertUTF8ToUTF16String(value.substr(0, colon), order.credentials->username) &&
                   ConvertUTF8ToUTF16String(colon == value.npos ? "" : value.substr(colon + 1), order.credentials->password);
        case 'n':
            return ParseInt32(value, order.count) && order.count > 0;
        case 'c':
            order.cache_folder = value;
            return true;
        case 'l':
            order.log_file = value;
            return true;
        default:
            return false;
    }
}

static bool ReadOrder(int count, char** arguments, Order& order) {
    int i = 1;
    for (; i < count && arguments[i][0] == '-'; ++i) {
        const std::string_view option = arguments[i];
        if (option.starts_with("--")) {
            continue;  // for the stack itself
        } else if (option == "-i") {
            order.shows_headers = true;
        } else if (option == "-k") {
            order.ignores_certificates = true;
        } else if (option.size() != 2 || ++i == count || !ReadOption(option[1], arguments[i], order)) {
            return false;
        }
    }
    if (i + 1 != count) return false;
    order.url = QURL::FromText(arguments[i]);
    if (order.method.empty()) order.method = order.body ? "POST" : "GET";
    return order.url.IsValid();
}

/// One request, which runs the loop until it has ended.
class Fetch : private RequestDelegate {
public:
    Fetch(MessageLoop& loop, URLRequestContext& context, const Order& order)
        : loop_(loop), order_(order), request_(context.NewRequest(order.url, MEDIUM, this)) {
        request_->AssignMethod(order.method);
        request_->ReplaceExtraHeaders(order.headers);
        if (order.body)
            request_->AttachUploadStream(ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>(*order.body), 0));
    }
    int Run() {
        request_->Start();
        loop_.Run();
        return request_->status().error;
    }

private:
    void RedirectArrived(URLRequest*, const RedirectRecord&, bool&) override { ShowHeaders(); }
    void ResponseBegun(URLRequest* request) override {
        if (!request->status().IsSuccess()) return loop_.QuitNow();
        ShowHeaders();
        Read();
    }
    void BodyReadDone(URLRequest*, int count) override {
        if (Take(count)) Read();
    }
    void CredentialsWanted(URLRequest* request, const AuthChallengeInfo& challenge) override {
        // The same answer again would be refused again, under whatever realm.
        const bool is_new = answered_.insert({challenge.is_proxy, request->Url()}).second;
        if (order_.credentials && is_new)
            request->SupplyCredentials(*order_.credentials);
        else
            request->ProceedWithoutCredentials();
    }
    void CertificateErrorSeen(URLRequest* request, const SSLInfo& ssl_info, bool) override {
        if (order_.ignores_certificates)
            request->ContinueDespiteCertError();
        else
            request->AbortWithError(NetErrorFromCertStatus(ssl_info.cert_status));
    }

    void Read() {
        int count = 0;
        while (request_->ReadBody(buffer_, kReadSize, count))
            if (!Take(count)) return;
    }
    bool Take(int count) {
        if (count > 0)
            std::cout.write(buffer_->data(), count);
        else
            loop_.QuitNow();
        return count > 0;
    }
    void ShowHeaders() const {
        const auto& headers = request_->ParsedResponseHeaders();
        if (!order_.shows_headers || !headers) return;
        for (const char c : headers->raw_text()) std::cout << (c ? c : '\n');
    }

    static constexpr int kReadSize = 65536;
    MessageLoop& loop_;
    const Order& order_;
    const std::shared_ptr<IOBuffer> buffer_ = std::make_shared<IOBuffer>(size_t(kReadSize));
    std::set<std::pair<bool, QURL>> answered_;
    const std::unique_ptr<URLRequest> request_;
};

/// All requests of one call, with the cookies that they are given on the way.
static int FetchAll(MessageLoop& loop, const Order& order, NetLog& log) {
    StandaloneSession standalone(order.proxies, &log);
    Thread cache_thread("Cache");
    std::unique_ptr<HttpTransactionFactoryBase> transactions =
        std::make_unique<NetworkTransactionFactory>(std::shared_ptr<HttpNetworkSession>(std::shared_ptr<void>(), &standalone.session()));
    if (!order.cache_folder.empty()) {
        cache_thread.Start();
        const CacheBackendSettings settings{CacheType::kHttp, FilePath(order.cache_folder), 0, cache_thread.task_runner()};
        transactions = std::make_unique<HttpCache>(std::move(transactions),
                                                   std::make_unique<DefaultCacheBackendFactory>(settings, BlockFileCacheMaker()), &log);
    }
    SchemeJobFactory schemes;
    schemes.SetSchemeHandler("data", std::make_unique<DataSchemeHandler>());
    URLRequestContext context;
    context.net_log = &log;
    context.job_factory = &schemes;
    context.http_transaction_factory = transactions.get();
    context.cookie_store = std::make_shared<InMemoryCookieStore>();
    context.user_agent_settings.user_agent = "fetch-url";
    URLRequestCertificateFetcher certificates(&context);
    SetOCSPRequestContext(&certificates);

    int result = OK;
    for (int32_t i = 0; i < order.count && result == OK; ++i) result = Fetch(loop, context, order).Run();
    SetOCSPRequestContext(nullptr);
    return result;
}

int main(int count, char** arguments) {
    Order order;
    if (!ReadOrder(count, arguments, order)) return Usage();

    dulm::RealEngine engine;
    dulm::Process process(engine, "fetch-url");
    ProcessCommandLine::Init({arguments, arguments + count});
    if (const ProcessCommandLine* switches = ProcessCommandLine::Current(); switches->HasSwitchNamed("verbose")) {
        int32_t level = 0;
        minimum_log_severity = ParseInt32(switches->SwitchValue("verbose"), level) && level > 0 ? -level : -1;
    }
    StatisticsRecorder::Initialize();
    SetCurrentThreadName("Main");
    MessageLoop loop(MessageLoop::kLoopIO);
    NetLog log;
    NetLogFileWriter log_writer;
    if (!order.log_file.empty()) {
        File file(FilePath(order.log_file), FileFlagCreateAlways | FileFlagWrite);
        if (!file.HasDescriptor()) {
            std::cerr << "fetch-url: can't write " << order.log_file << ": " << std::strerror(errno) << "\n";
            return 1;
        }
        log_writer.BeginLog(log, std::move(file), BuildNetLogConstants(), nullptr);
    }
    const int result = FetchAll(loop, order, log);
    if (!order.log_file.empty()) log_writer.EndLog(nullptr);
    if (result != OK) std::cerr << "fetch-url: " << FormatNetErrorName(result) << "\n";
    return result == OK ? 0 : 1;
}
