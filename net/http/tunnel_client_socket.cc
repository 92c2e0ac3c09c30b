/*
 * Builds the CONNECT request that asks a proxy for a tunnel, and cuts the proxy's answer down to
 * what a caller may see. A 407 goes through the auth controller and keeps a short list of headers,
 * while a redirect becomes a bare 302 that keeps only its target. Everything here is static and
 * works on its arguments, so the subclasses decide when each step runs.
 */
#include "net/http/tunnel_client_socket.h"

#include "net/http/auth/auth_challenge_controller.h"
#include "net/http/http_response_info.h"
#include "net/http/http_text.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

const HistogramSite kBlockedByHttpsProxy = HistogramSite::Custom("Net.BlockedTunnelResponse.HttpsProxy", StatusCodeBuckets());
const HistogramSite kBlockedByHttpProxy = HistogramSite::Custom("Net.BlockedTunnelResponse.HttpProxy", StatusCodeBuckets());

TunnelClientSocket::TunnelRequest TunnelClientSocket::BuildProxyTunnelRequest(const HostPortPair& endpoint,
                                                                              const HttpRequestHeaders& auth_headers,
                                                                              const std::string& user_agent) {
    TunnelRequest request{.line = "CONNECT " + endpoint.Text() + " HTTP/1.1\r\n"};
    // The port is left out when it is 443: a.test:443 gives a.test, while a.test:8443 keeps its
    // port.
    request.headers.PutHeader("Host", endpoint.port == 443 ? endpoint.BracketedHost() : endpoint.Text());
    request.headers.PutHeader("Proxy-Connection", "keep-alive");
    if (!user_agent.empty()) request.headers.PutHeader("User-Agent", user_agent);
    request.headers.AbsorbFrom(auth_headers);
    return request;
}

int TunnelClientSocket::ProcessTunnelAuthChallenge(AuthChallengeController& controller, HttpResponseInfo& response,
                                                   const BoundNetLog& net_log) {
    const int result = controller.HandleChallenge(*response.headers, false, true, net_log);
    response.auth_challenge = controller.ChallengeInfo();
    // OK only means that the challenge was taken in; passed on as it is, it would read as an open
    // tunnel.
    return result == OK ? ERR_PROXY_AUTH_REQUESTED : result;
}

void TunnelClientSocket::ReduceProxyAuthResponse(HttpResponseInfo& response) {
    const auto reduced = std::make_shared<HttpResponseHeaders>(NormalizeHeaderBlock("HTTP/1.1 407 Proxy Authentication Required\n\n"));
    // The 407 line above is only there to be parsed; the proxy's own status line takes its place.
    reduced->SetStatusLine(response.headers->StatusLine());
    for (const char* name : {"connection", "proxy-connection", "keep-alive", "trailer", "transfer-encoding", "upgrade", "content-length",
                             "proxy-authenticate"}) {
        // Starts afresh for each name and moves on by value, so that several Proxy-Authenticate
        // challenges all come through. What isn't named here, such as Set-Cookie, is dropped.
        size_t iterator = 0;
        for (std::string value; response.headers->NextHeaderValue(iterator, name, value);)
            reduced->AppendHeaderLine(std::string(name) + ": " + value);
    }
    response.headers = reduced;
}

bool TunnelClientSocket::ReduceProxyRedirectResponse(HttpResponseInfo& response) {
    std::string location;
    if (!response.headers->IsRedirect(&location)) return false;
    // Whatever redirect it was, 301 or 307, the caller gets a 302 without a body.
    response.headers = std::make_shared<HttpResponseHeaders>(
        NormalizeHeaderBlock("HTTP/1.0 302 Found\nLocation: " + location + "\nContent-Length: 0\nConnection: close\n\n"));
    return true;
}

void TunnelClientSocket::RecordBlockedTunnelResponseCode(int status, bool https_proxy) {
    (https_proxy ? kBlockedByHttpsProxy : kBlockedByHttpProxy).Add(StatusCodeBucket(status));
}

}  // namespace net
