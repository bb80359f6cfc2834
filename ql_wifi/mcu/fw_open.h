// An open and the firmware: what it could not do without, and whether anybody is there at all.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// For as long as an open lasts. The outermost one begins with a clean sheet.
class FwOpenWatch {
  public:
    explicit FwOpenWatch(VSMP_ADAPTER *);
    ~FwOpenWatch();
    FwOpenWatch(const FwOpenWatch &) = delete;

  private:
    FW_OPEN &open;
};

// How a command ended that an open needs (Refusal::FailsOpen).
void fw_open_note(VSMP_ADAPTER *, FW_LOSS, bool done);
bool fw_open_is_whole(VSMP_ADAPTER *); // none of them is missing; else the log names those that are

// After a silence: during an open, a firmware that does not answer a short question either gets no more commands until
// the next one. Sleeps. True also where nobody asked.
bool firmware_is_there(VSMP_ADAPTER *);
