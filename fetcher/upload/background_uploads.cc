/*
 * Keeps track of uploads that use background sessions and rebuilds them from the metadata stored
 * with a session. Each chunk's session carries the file, length, offset and location, which is
 * enough to make a new upload object and attach it to the chunk still running. Uploads alive in
 * this process are found through a shared registry of weak pointers, and other sessions are
 * matched against those before anything is rebuilt.
 */
#include <algorithm>

#include "fetcher/upload/upload_fetcher.h"

// Uploads whose chunks go on when the program has ended, and how they are put together again from what the identifier of a
// chunk's session says.

namespace dulm {

constexpr const char *isChunkKey = "_upChunk", *fileKey = "_upFileURL", *fileLengthKey = "_upFileLen", *locationKey = "_upLocURL",
                     *mimeTypeKey = "_uploadMIME", *chunkSizeKey = "_upChSize", *offsetKey = "_upOffset";

namespace {
struct BackgroundUploads : NSObject {
    Lock lock;
    std::vector<std::weak_ptr<BVKSessionUploadFetcher>> all;
};
}  // namespace

void BVKSessionUploadFetcher::setUseBackgroundSession(bool use) {
    {
        std::lock_guard guard(lock_);
        if (std::exchange(useBackgroundSessionOnChunkFetchers_, use) == use) return;
    }
    auto& uploads = shared<BackgroundUploads>();
    const auto self = strong(this);
    std::lock_guard guard(uploads.lock);
    // Removing this upload before adding it keeps it in the list once; expired entries go in the
    // same pass.
    std::erase_if(uploads.all, [&](auto& one) { return one.expired() || one.lock() == self; });
    if (use) uploads.all.push_back(self);
}

Dictionary BVKSessionUploadFetcher::uploadSessionIdentifierMetadata() {
    Dictionary metadata{{isChunkKey, true},
                        {fileKey, uploadFileURL().absoluteString()},
                        {fileLengthKey, fullUploadLength()},
                        {chunkSizeKey, chunkSize()},
                        {offsetKey, currentOffset()}};
    if (const NSURL location = uploadLocationURL()) metadata.emplace(locationKey, location.absoluteString());
    if (const std::string type = uploadMIMEType(); !type.empty()) metadata.emplace(mimeTypeKey, type);
    return metadata;
}

std::shared_ptr<BVKSessionUploadFetcher> BVKSessionUploadFetcher::uploadFetcherForSessionIdentifierMetadata(const Dictionary& dictionary) {
    const Value metadata(dictionary);
    const NSURL file = NSURL::fromString(metadata[fileKey].string());
    const int64_t length = metadata[fileLengthKey].int64(), offset = metadata[offsetKey].int64(), size = metadata[chunkSizeKey].int64();
    // An offset equal to the length is accepted, since the upload may still lack its finalizing
    // request: with length 1000, offset 1000 passes and 1001 is refused.
    if (metadata[fileLengthKey].isNull() || !file || offset < 0 || offset > length) return nullptr;
    // A missing or nonpositive chunk size becomes the largest integer, which chunkAt later cuts
    // down to its own limit.
    auto fetcher = uploadFetcherWithLocation(NSURL::fromString(metadata[locationKey].string()), metadata[mimeTypeKey].string(),
                                             size < 1 ? INT64_MAX : size);
    // With the saved length in place fullUploadLength does not measure the file again.
    fetcher->write(fetcher->uploadFileLength_, length);
    fetcher->setUploadFileURL(file);
    fetcher->setSessionUserInfo(dictionary);
    fetcher->write(fetcher->currentOffset_, offset);
    fetcher->setAllowedInsecureSchemes({"http"});
    return fetcher;
}

std::vector<std::shared_ptr<BVKSessionUploadFetcher>> BVKSessionUploadFetcher::uploadFetchersForBackgroundSessions() {
    std::vector<std::shared_ptr<BVKSessionUploadFetcher>> uploads;
    std::vector<std::string> known;
    {
        auto& registered = shared<BackgroundUploads>();
        std::lock_guard guard(registered.lock);
        for (auto& one : registered.all)
            if (auto upload = one.lock()) uploads.push_back(upload);
    }
    // The predicate also collects the identifiers of the uploads it keeps, so that their sessions
    // are not rebuilt below.
    std::erase_if(uploads, [&](auto& upload) {
        const Fetcher chunk = upload->read(upload->chunkFetcher_).lock();
        const std::string identifier = chunk ? chunk->sessionIdentifier() : "";
        if (!identifier.empty()) known.push_back(identifier);
        return identifier.empty();
    });
    for (auto& fetcher : fetchersForBackgroundSessions()) {
        const std::string identifier = fetcher->sessionIdentifier();
        if (identifier.empty() || std::find(known.begin(), known.end(), identifier) != known.end()) continue;
        const auto metadata = fetcher->sessionIdentifierMetadata();
        if (!metadata || !Value(*metadata)[isChunkKey].boolean()) continue;  // somebody's download
        if (auto upload = uploadFetcherForSessionIdentifierMetadata(*metadata)) {
            upload->takeUp(fetcher);
            uploads.push_back(upload);
        } else {
            // The metadata mark a chunk but do not suffice for an upload, so nobody could carry on
            // after it.
            fetcher->stopFetching();
        }
    }
    return uploads;
}

/// The chunk's fetcher keeps this one alive until it has completed.
void BVKSessionUploadFetcher::takeUp(const Fetcher& chunkFetcher) {
    {
        std::lock_guard guard(lock_);
        // Both pointers are needed: resultHandler drops a result whose fetcher is not the one in
        // flight, and destroyChunkFetcher works on chunkFetcher_.
        chunkFetcher_ = fetcherInFlight_ = chunkFetcher;
        isUnderWay_ = true;
    }
    attachToChunkFetcher(chunkFetcher);
    chunkFetcher->setCompletionHandler(resultHandler(chunkFetcher, Kind::Chunk));
}

std::shared_ptr<BVKSessionUploadFetcher> BVKSessionUploadFetcher::uploadFetcherForSessionIdentifier(const std::string& identifier) {
    // The search builds the whole list first, so it also takes up the chunks of other uploads on
    // its way.
    for (auto& upload : uploadFetchersForBackgroundSessions()) {
        const Fetcher chunk = upload->read(upload->chunkFetcher_).lock();
        if (chunk && chunk->sessionIdentifier() == identifier) return upload;
    }
    return nullptr;
}

}  // namespace dulm
