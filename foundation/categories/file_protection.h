#pragma once

namespace dulm {

// The application works while the phone is locked, so none of its files may be out of reach then. Older versions protected them:
// once after an upgrade all are opened up, those at the top at once and the others in the background.

bool jeu_shouldUpdateFileProtectionAttributes();  // until the second pass has ended once
void jeu_updateFileProtectionAttributesForTopLevelDirectories();
void jeu_updateFileProtectionAttributesAll();

}  // namespace dulm
