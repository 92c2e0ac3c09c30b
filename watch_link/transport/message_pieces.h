#pragma once
#include <vector>

#include "messages/link/connect.proto.h"
#include "messages/link/message.proto.h"

namespace dulm {

/// The name of a message on its way, by which its pieces find together again.
std::string digest(const BFZMessage& message);
std::vector<std::shared_ptr<BFZMessagePiece>> segmentedMessagePiecesWithSize(const BFZMessage& message, size_t pieceSize, int32_t queueId);

/// In bytes. A larger one is dropped, by who would send it as by who gets it.
constexpr size_t largestMessage = 10'000'000;

}  // namespace dulm
