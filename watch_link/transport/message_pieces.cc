/*
 * Cuts the bytes of a message into numbered pieces that all carry the digest of the whole, the
 * same text that digest() gives for the uncut message.
 */
#include "watch_link/transport/message_pieces.h"

#include "watch_link/transport/util.h"

namespace dulm {

std::string digest(const BFZMessage& message) { return BXRUtil::computeDigest(message.data()); }

std::vector<std::shared_ptr<BFZMessagePiece>> segmentedMessagePiecesWithSize(const BFZMessage& message, size_t pieceSize, int32_t queueId) {
    const Data bytes = message.data();
    const std::string digest = BXRUtil::computeDigest(bytes);
    // Rounds up: 2500 bytes at 1000 make 3 pieces, the last of 500, and a message without bytes
    // makes none.
    const size_t total = (bytes.size() + pieceSize - 1) / pieceSize;
    std::vector<std::shared_ptr<BFZMessagePiece>> pieces;
    for (size_t i = 0; i < total; ++i) {
        auto piece = make<BFZMessagePiece>();
        piece->setPayload(bytes.subdata(i * pieceSize, pieceSize));
        piece->setDigest(digest);
        piece->setCurrentPiece(int32_t(i + 1));
        piece->setTotalPieces(int32_t(total));
        piece->setQueueId(queueId);
        pieces.push_back(std::move(piece));
    }
    return pieces;
}

}  // namespace dulm
