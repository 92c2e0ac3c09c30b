#pragma once

namespace dulm {

// Why the disk last refused to take something: it was full, or else broken or read-only. For who has been refused, and wants to say why.
// Any thread.
bool isDiskRefusing();  // as far as the last file tells
bool wasRefusedForWantOfRoom();
void rememberRefusal(bool forWantOfRoom);  // for who writes files on their own

}  // namespace dulm
