#include "net/url_request/url_request.h"

#include <gtest/gtest.h>

#include "net/url_request/testing/request_world.h"

namespace net {
namespace {

TEST(URLRequest, FetchesAPage) {
    RequestWorld world;
    world.sockets.Next()
        .Expects("GET /a HTTP/1.1\r\nHost: 10.0.0.1\r\nConnection: keep-alive\r\nUser-Agent:\r\nAccept-Encoding: gzip, deflate\r\n\r\n")
        .Sends("HTTP/1.1 200 OK\r\nContent-Length: 5\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nhello");
    LoggingRequest load(world, "http://10.0.0.1/a");
    EXPECT_EQ(load.Run(), "begun 200 \"hello\" done");
    EXPECT_EQ(load.request->ResponseMimeType(), "text/plain");
    EXPECT_EQ(load.request->ResponseCharset(), "utf-8");
}

}  // namespace
}  // namespace net
