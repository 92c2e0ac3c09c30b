// Fetches a URL through the application's own network stack.
#include <cstdio>
#include <cstring>
#include <iostream>
#include <set>

#include "net/base/element_upload_stream.h"
#include "net/base/log/net_log_file_writer.h"
#include "net/http/auth/auth_credentials.h"
#include "net/http/session/http_network_transaction.h"
#include "net/http/session/standalone_session.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "net/runtime/unicode.h"

using namespace net;

struct Order {
    HttpRequestInfo request;
    std::optional<std::string> body;
    std::string proxies, log_file;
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
                 "  -l FILE            write an event log, as JSON\n";
    return 2;
}

static bool ReadOption(char option, const std::string& value, Order& order) {
    const size_t colon = value.find(':');
    switch (option) {
        case 'X':
            order.request.method = value;
            return true;
        case 'H':
            if (colon == 0 || colon == value.npos) return false;
            order.request.extra_headers.PutHeader(value.substr(0, colon),
                                                  TrimPieceCharacters(std::string_view(value).substr(colon + 1), " \t"));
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
        if (option == "-i") {
            order.shows_headers = true;
        } else if (option == "-k") {
            order.ignores_certificates = true;
        } else if (option.size() != 2 || ++i == count || !ReadOption(option[1], arguments[i], order)) {
            return false;
        }
    }
    if (i + 1 != count) return false;
    order.request.url = QURL::FromText(arguments[i]);
    if (order.request.method.empty()) order.request.method = order.body ? "POST" : "GET";
    return order.request.url.IsValid() && order.request.url.IsHTTPOrHTTPS();
}

/// Runs the loop until the operation is done.
static int Await(MessageLoop& loop, const std::function<int(CompletionCallback)>& operation) {
    int result = ERR_IO_PENDING;
    const int at_once = operation([&](int later) {
        result = later;
        loop.QuitNow();
    });
    if (at_once != ERR_IO_PENDING) return at_once;
    loop.Run();
    return result;
}

static int FetchOnce(MessageLoop& loop, HttpNetworkSession& session, const Order& order, const BoundNetLog& net_log) {
    HttpNetworkTransaction transaction(MEDIUM, &session);
    int result = Await(loop, [&](CompletionCallback callback) { return transaction.Start(&order.request, callback, net_log); });
    std::set<bool> answered;  // of proxy and server: the same answer again would be refused again
    for (;;) {
        const auto challenge = transaction.Response()->auth_challenge;
        if (IsCertificateError(result) && order.ignores_certificates) {
            result = Await(loop, [&](CompletionCallback callback) { return transaction.RetryIgnoringError(callback); });
        } else if (result == OK && transaction.ReadyForAuthRetry()) {
            result = Await(loop, [&](CompletionCallback callback) { return transaction.RetryWithCredentials({}, callback); });
        } else if (result == OK && challenge && order.credentials && answered.insert(challenge->is_proxy).second) {
            result =
                Await(loop, [&](CompletionCallback callback) { return transaction.RetryWithCredentials(*order.credentials, callback); });
        } else {
            break;
        }
    }
    if (result != OK) return result;

    const HttpResponseHeaders& headers = *transaction.Response()->headers;
    if (order.shows_headers) {
        for (const char c : headers.raw_text()) std::cout << (c ? c : '\n');
    }
    const auto buffer = std::make_shared<IOBuffer>(size_t(65536));
    do {
        result = Await(loop, [&](CompletionCallback callback) { return transaction.Read(buffer, 65536, callback); });
        if (result > 0) std::cout.write(buffer->data(), result);
    } while (result > 0);
    return result;
}

int main(int count, char** arguments) {
    Order order;
    if (!ReadOrder(count, arguments, order)) return Usage();

    dulm::RealEngine engine;
    dulm::Process process(engine, "fetch-url");
    MessageLoop loop(MessageLoop::kLoopIO);
    NetLog log;
    NetLogFileWriter log_writer;
    if (!order.log_file.empty()) {
        File file(FilePath(order.log_file), FileFlagCreateAlways | FileFlagWrite);
        if (!file.HasDescriptor()) {
            std::cerr << "fetch-url: can't write " << order.log_file << ": " << std::strerror(errno) << "\n";
            return 1;
        }
        log_writer.BeginLog(log, std::move(file), std::nullopt, nullptr);
    }
    std::unique_ptr<UploadDataStream> body;
    if (order.body) body = ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>(*order.body), 0);
    order.request.upload_data_stream = body.get();

    int result = OK;
    {
        StandaloneSession standalone(order.proxies, &log);
        for (int32_t i = 0; i < order.count && result == OK; ++i)
            result = FetchOnce(loop, standalone.session(), order, BoundNetLog::Create(&log, NetLogSourceType::URL_REQUEST));
    }
    if (!order.log_file.empty()) log_writer.EndLog(nullptr);
    if (result != OK) std::cerr << "fetch-url: " << FormatNetErrorName(result) << "\n";
    return result == OK ? 0 : 1;
}
