// Watches the firmware while a network interface is being opened. The open fails if the firmware stops answering, or if
// there is no memory for a timer or for the command that applies the legal power limits.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// Marks that a network interface is being opened, as long as the object exists. detect_silent_firmware() only works
// while there is such an object. Objects may be nested, because opening one interface may open another one.
class FwOpenWatch {
  public:
    explicit FwOpenWatch(VSMP_ADAPTER *);
    ~FwOpenWatch();
    FwOpenWatch(const FwOpenWatch &) = delete;

  private:
    FW_OPEN &open;
};

// False: the open must fail, because the firmware has stopped answering, or there was no memory for a timer or for the
// legal power limits. Always true while no network interface is being opened.
bool fw_open_succeeded(const VSMP_ADAPTER *);

// Checks whether the firmware still answers, after a command has received no answer. Only works while a network
// interface is being opened. Sends a test command, and sleeps until its answer comes. If no answer comes, the driver
// sends no more commands until the open has ended.
void detect_silent_firmware(VSMP_ADAPTER *);
