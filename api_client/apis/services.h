#pragma once
#include "api_client/apis/calendar.api.h"
#include "api_client/apis/mail.api.h"
#include "api_client/jsonrpc/service.h"

namespace dulm {

/// Runs PWXQueryCalendar. Its caller sets the API key and the authoriser.
class PWXServiceCalendar : public PWXService {
public:
    PWXServiceCalendar();
};

/// The mail service: runs PWXQueryZirpo. Its caller sets the authoriser.
class PWXServiceZirpo : public PWXService {
public:
    PWXServiceZirpo();
};

}  // namespace dulm
