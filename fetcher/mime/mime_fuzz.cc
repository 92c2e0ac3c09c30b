// Multipart documents from anywhere: their parts don't depend on how their bytes lie. And no text breaks the log.
#include "fetcher/mime/mime_document.h"
#include "fetcher/session/secrets.h"

using namespace dulm;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    if (size < 2) return 0;
    std::string text;  // of few characters, so that boundaries and headers come about
    for (size_t i = 1; i < size; ++i) text += "=-\r\n: a\xff"[bytes[i] % 8];
    std::vector<Data> blocks;
    const size_t blockSize = bytes[0] % 16 + 1;
    for (size_t at = 0; at < text.size(); at += blockSize) blocks.emplace_back(text.substr(at, blockSize));
    for (const char* boundary : {"=", "==", "=a="}) {
        const auto whole = BVKMIMEDocument::MIMEPartsWithBoundary(boundary, {Data(text)});
        const auto inBlocks = BVKMIMEDocument::MIMEPartsWithBoundary(boundary, blocks);
        if (whole.size() != inBlocks.size()) fail("parts were lost between blocks");
        for (size_t i = 0; i < whole.size(); ++i)
            if (!whole[i]->isEqual(*inBlocks[i])) fail("a part changed between blocks");
    }
    withoutSecrets(std::string_view(reinterpret_cast<const char*>(bytes), size));
    withoutSecrets("token" + text + "token:" + text);
    return 0;
}
