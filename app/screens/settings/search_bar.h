#pragma once
#include "platform/ui/text/search_bar.h"

namespace dulm {

/// The search field above suggestions: a white strip. Main thread.
class JEUSettingsSearchBar : public UISearchBar {
public:
    explicit JEUSettingsSearchBar(const CGRect& frame = {});
};

}  // namespace dulm
