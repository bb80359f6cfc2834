// Watches the firmware during an open: which commands it has refused, and whether it answers at all. An open without
// the commands that it needs fails.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// Exists for as long as an open lasts. Opens may lie within each other: the outermost one clears the record.
class FwOpenWatch {
  public:
    explicit FwOpenWatch(VSMP_ADAPTER *);
    ~FwOpenWatch();
    FwOpenWatch(const FwOpenWatch &) = delete;

  private:
    FW_OPEN &open;
};

// Notes how a command ended that an open needs (Refusal::FailsOpen).
void fw_open_record_cmd_result(VSMP_ADAPTER *, FW_FAILED_CMD, bool done);
bool fw_open_succeeded(VSMP_ADAPTER *); // true: no such command is missing. Else the log names those that are

// Called when a command got no answer. During an open it asks the firmware a short question. If that has no answer
// either, the firmware gets no more commands until the open has ended. Sleeps.
void detect_silent_firmware(VSMP_ADAPTER *);
