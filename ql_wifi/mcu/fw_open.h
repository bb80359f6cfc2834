// Watches the firmware while a network interface is opened. The open fails if the firmware refuses a command that the
// open needs, or if the firmware stops answering.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// An object of this class exists for the duration of an open. An open may run within another open. The outermost open
// begins with an empty list of failed commands.
class FwOpenWatch {
  public:
    explicit FwOpenWatch(VSMP_ADAPTER *);
    ~FwOpenWatch();
    FwOpenWatch(const FwOpenWatch &) = delete;

  private:
    FW_OPEN &open;
};

// Notes whether a command that an open needs has succeeded: a command with Refusal::FailsOpen or
// Refusal::FailsOpenIfSupported. Does nothing while no interface is being opened.
void fw_open_record_cmd_result(VSMP_ADAPTER *, FW_FAILED_CMD, bool done);
// True: all commands that the open needs have succeeded, the firmware answers, and no timer is missing. Otherwise logs
// the failed commands.
bool fw_open_succeeded(VSMP_ADAPTER *);

// Called when a command has received no answer. During an open, sends a test command. If the firmware does not answer
// this command either, the driver sends no more commands until the open has ended. Sleeps.
void detect_silent_firmware(VSMP_ADAPTER *);
