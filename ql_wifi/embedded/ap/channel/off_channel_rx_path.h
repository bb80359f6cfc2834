// The chip's second receive path: it can receive on another channel while the BSSs use half of the antennas. The
// background scan and the CAC for zero wait use this path.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/bgnd_scan.h"

struct VSMP_ADAPTER;

// Held while a thread uses the second receive path. The management task tunes this path to other channels. Other
// threads may return the path to the operating channel.
class RxPathLock {
  public:
    explicit RxPathLock(BGND_SCAN_CTRL &its_scan) : scan(its_scan) { down(scan.RxPathSemaphore); }
    ~RxPathLock() { up(scan.RxPathSemaphore); }
    RxPathLock(const RxPathLock &) = delete;

  private:
    BGND_SCAN_CTRL &scan;
};

// Payload of the firmware command that tunes a receive path.
struct RX_PATH_RECORD {
    u8 control_channel, central_channel, bw, tx_streams;
    u8 rx_path, reason, band, reserved;
};
Status send_rx_path_command(VSMP_ADAPTER *, const RX_PATH_RECORD &);

// True: the card can receive on another channel while its BSSs are in use. This needs at least three receive antennas,
// and a single band with at most 80 MHz.
bool can_receive_off_channel(const VSMP_ADAPTER *);

// Log lines for tuning the second receive path to another channel and back. who: function name, notice: format for the
// notification to the firmware, record: format for each RX_PATH_RECORD.
struct RX_PATH_LOG_LINES {
    const char *who, *notice, *record;
};
bool may_move_rx_path(VSMP_ADAPTER *); // False: a factory test runs, or the radio is off
// Tunes the second receive path to another channel. Beamforming and MU-MIMO are off until restore_rx_path(), which must
// follow. If the firmware refuses, the path is already restored when this function returns.
Status move_rx_path_off_channel(VSMP_ADAPTER *, u8 channel, u8 centre, const RX_PATH_LOG_LINES &);
Status move_rx_path_to_next_channel(VSMP_ADAPTER *, u8 channel, u8 centre, const RX_PATH_LOG_LINES &);
// Returns the receive path to the operating channel. Does nothing if the path is there already.
void restore_rx_path(VSMP_ADAPTER *, const char *who);
