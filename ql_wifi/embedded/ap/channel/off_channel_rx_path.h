// The chip's second receive path: it listens to another channel while the BSSs serve with half of the antennas.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/bgnd_scan.h"

struct VSMP_ADAPTER;

// Held while a thread uses the path: the management task, which sends it away, or a thread that takes it back.
class RxPathLock {
  public:
    explicit RxPathLock(BGND_SCAN_CTRL &its_scan) : scan(its_scan) { down(scan.RxPathSemaphore); }
    ~RxPathLock() { up(scan.RxPathSemaphore); }
    RxPathLock(const RxPathLock &) = delete;

  private:
    BGND_SCAN_CTRL &scan;
};

// As the firmware takes it.
struct RX_PATH_RECORD {
    u8 control_channel, central_channel, bw, tx_streams;
    u8 rx_path, reason, band, reserved;
};
int send_rx_path_command(VSMP_ADAPTER *, const RX_PATH_RECORD &);

// True: the card can receive on another channel while its BSSs serve. This takes a third receive antenna, and a single
// band of at most 80 MHz.
bool can_receive_off_channel(const VSMP_ADAPTER *);

// Each move_rx_path_off_channel needs a restore_rx_path. In between there is no beamforming and no MU-MIMO.
struct RX_PATH_LOG_LINES { // for the log: one for the notice, one for each record
    const char *who, *notice, *record;
};
bool may_move_rx_path(VSMP_ADAPTER *); // not in a factory test, nor from a radio that is off
// 0. Else it was refused, and the path is back already.
int move_rx_path_off_channel(VSMP_ADAPTER *, u8 channel, u8 centre, const RX_PATH_LOG_LINES &);
int move_rx_path_to_next_channel(VSMP_ADAPTER *, u8 channel, u8 centre, const RX_PATH_LOG_LINES &);
void restore_rx_path(VSMP_ADAPTER *, const char *who); // also when it is not away
