// Receives the messages of WPS, from EAPOL-Start to EAP-Failure. The table kMessages decides which messages are
// accepted, before anything changes. The interface handles M1 to M8 as enrollee or registrar (wsc_roles.h), or relays
// them as proxy (wsc_daemon.h).
#pragma once

#include "ql_wifi/records/adapter.h"

struct MLME_QUEUE_ELEM;

inline bool is_root_ap_entry(const MAC_TABLE_ENTRY *entry)
{
    return entry && entry->EntryType == ENTRY_TYPE_APCLI_ROOT;
}
inline bool is_station(const MAC_TABLE_ENTRY *entry) { return entry && entry->EntryType == ENTRY_TYPE_STA_CLIENT; }
inline bool is_wps_state_configured(const WSC_CTRL &wsc) { return wsc.WscConfStatus == WSC_CONF_STATUS_CONFIGURED; }

void WscEAPAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void WscEAPOLStartAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
