#pragma once
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

// The application works while the phone is locked, so none of its files may be out of reach then. Older versions protected them:
// once after an upgrade all are opened up, those at the top at once and the others in the background.

bool jeu_shouldUpdateFileProtectionAttributes();  // until the second pass has ended once
void jeu_updateFileProtectionAttributesForTopLevelDirectories();
void jeu_updateFileProtectionAttributesAll();

/// Writes the settings to the disk without holding up the caller.
void synchronizeInBackground(NSUserDefaults& defaults);

/// Whether the user lets the fitness service have what the watch's sensors measure.
bool bxr_hasQuembaFitPermission(NSUserDefaults& defaults);
void setBxr_hasQuembaFitPermission(NSUserDefaults& defaults, bool permission);

}  // namespace dulm
