#include "ql_wifi/mcu/fw_event_payload.h"

static int take(VSMP_ADAPTER *, CMDQ_ELEM *) { return 0; }

const CMD_HDLR_ROW event_payload_commands[] = {
    {CMDTHREAD_WIFI_SPECTRUM_RAW_DATA_DUMP, take},
    {CMDTHREAD_PRECAL_TXLPF, take},
    {CMDTHREAD_PRECAL_TXIQ, take},
    {CMDTHREAD_PRECAL_TXDC, take},
    {CMDTHREAD_PRECAL_RXFI, take},
    {CMDTHREAD_PRECAL_RXFD, take},
    {CMDTHREAD_END},
};
