#pragma once
#include <vector>

#include "messages/link/connect.proto.h"
#include "messages/link/message.proto.h"

namespace dulm {

/// The name of a message on its way, by which its pieces find together again.
std::string digest(const BFZMessage& message);
std::vector<std::shared_ptr<BFZMessagePiece>> segmentedMessagePiecesWithSize(const BFZMessage& message, size_t pieceSize, int32_t queueId);
/// Raises for bytes that are no message.
std::shared_ptr<BFZMessage> messageFromSegmentedPieces(const std::vector<std::shared_ptr<BFZMessagePiece>>& pieces);

}  // namespace dulm
