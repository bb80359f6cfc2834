/*
 * Supplies payload rows for two firmware events, one logged and one silently accepted by take. The
 * handlers below ignore their events.
 */
#include "ql_wifi/not_yet/event_needs.h"

#include "ql_wifi/os/linux/log.h"

static void take(VSMP_ADAPTER *, const FW_EVENT &) {}
static void bf_status(VSMP_ADAPTER *, const FW_EVENT &)
{
    // The prefix is a fixed string, so the log shows EventExtEventHandler instead of this
    // function's name.
    LOG(LOG_FW, LOG_TRACE, "%s: EXT_EVENT_ID_BF_STATUS_READ", "EventExtEventHandler");
}
static constexpr FW_EVENT_ROW rows[] = {
    {EXT_EVENT_ID_BF_STATUS_READ, 8, bf_status},
    {EXT_EVENT_ID_TX_POWER_FEATURE_CTRL, 2, take},
};
// constinit sets the span before dynamic initialization, so other startup code can already read
// it.
constinit const std::span<const FW_EVENT_ROW> fw_event_payload_rows = rows;

void WrapDfsRddReportHandle(VSMP_ADAPTER *, u8) {}
void DfsCacEndHandle(VSMP_ADAPTER *, u8) {}
void ChannelSwitchingCountDownProc(VSMP_ADAPTER *) {}
void VSMP_BASetup(VSMP_ADAPTER *, TR_ENTRY *, u8) {}
void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32) {}
int QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *, u32) { return 0; }
