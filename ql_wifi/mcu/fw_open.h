// Watches the firmware while a network interface is being opened. The open fails if the firmware refuses a command that
// the open needs, if the firmware stops answering, or if there is no memory for a timer.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// An object of this class exists while a network interface is being opened. Opening one interface may open another one.
// Only the outermost open clears the list of failed commands at its start.
class FwOpenWatch {
  public:
    explicit FwOpenWatch(VSMP_ADAPTER *);
    ~FwOpenWatch();
    FwOpenWatch(const FwOpenWatch &) = delete;

  private:
    FW_OPEN &open;
};

// Records whether a command succeeded that is needed to open a network interface. Such a command has Refusal::FailsOpen
// or Refusal::FailsOpenIfSupported. done: the command succeeded. Does nothing while no interface is being opened.
void fw_open_record_cmd_result(VSMP_ADAPTER *, FW_FAILED_CMD, bool done);
// True: all commands that the open needs have succeeded, the firmware answers, and there was memory for all timers.
// Also logs the commands that failed.
bool fw_open_succeeded(VSMP_ADAPTER *);

// Checks whether the firmware still answers. Called when a command has received no answer. Does nothing while no
// network interface is being opened. Otherwise sends a test command, and sleeps until its answer comes. If no answer
// comes, the driver sends no more commands until the open has ended.
void detect_silent_firmware(VSMP_ADAPTER *);
