// Responses from a stranger, whole and in pieces: both must mean the same, and whatever they say, somebody is told.
#include <cstdio>
#include <cstdlib>

#include "net/http/testing/http_world.h"

using namespace net;

static std::string Meaning(const std::string& bytes, int largest_piece, int buffer_size) {
    HttpWorld world;
    SocketScript& server = world.sockets.Next();
    server.pace = SocketScript::kAtOnce;
    server.largest_piece = largest_piece;
    if (!bytes.empty()) server.Sends(bytes);
    server.Closes();

    BasicHttpStream stream(world.ConnectedHandle(), false);
    const HttpRequestInfo request = GetRequest("http://a/");
    HttpExchange exchange(world, stream, request);
    std::string text;
    for (; exchange.result == OK && exchange.code() / 100 == 1; exchange.ReadHeaders()) text += std::to_string(exchange.code()) + " ";
    if (exchange.result != OK) text += NetErrorShortName(exchange.result);
    if (!exchange.response.headers) return text;
    text += exchange.response.headers->raw_text();
    const std::string body = exchange.Body(buffer_size);
    // How much of a body comes before its error depends on the pieces.
    return text + (exchange.result == OK ? body : NetErrorShortName(exchange.result));
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    SetLogListener([](const std::string&) {});
    if (size < 2) return 0;
    std::string input(reinterpret_cast<const char*>(bytes + 2), size - 2);
    // Random bytes seldom begin a response.
    const char* const prefixes[] = {"", "HTTP/1.1 200 OK\r\n", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n",
                                    "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n", "HTTP/1.1 1"};
    input.insert(0, prefixes[bytes[0] % 5]);
    const std::string whole = Meaning(input, 1 << 20, 1000), pieces = Meaning(input, 1 + bytes[1] % 16, 1 + bytes[1]);
    if (whole == pieces) return 0;
    std::fprintf(stderr, "whole:\n%s\npieces:\n%s\n", whole.c_str(), pieces.c_str());
    std::abort();
}
