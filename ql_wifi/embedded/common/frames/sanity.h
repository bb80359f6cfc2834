// Checks and parses received management frames, and requests to the management task, before they are handled. False:
// the frame or the request is invalid.
#pragma once

#include "ql_wifi/records/block_ack.h"
#include "ql_wifi/records/bss_table.h"
#include "ql_wifi/records/mlme.h"
#include "ql_wifi/records/scan.h"

#include <span>

// --- requests of the driver to its management task ---------------------------------------------------------------
bool MlmeAddBAReqSanity(VSMP_ADAPTER *, const void *msg, u32 len);
bool MlmeDelBAReqSanity(VSMP_ADAPTER *, const void *msg, u32 len);
bool MlmeScanReqSanity(VSMP_ADAPTER *, const void *msg, u32 len, SCAN_REQ *);

// Authentication request of a client link or repeater client.
struct AUTH_REQ {
    u8 Addr[ADDR_LEN];
    u16 Alg;
    u32 Timeout;
};
bool MlmeAuthReqSanity(VSMP_ADAPTER *, const void *msg, u32 len, AUTH_REQ *);
struct MLME_ASSOC_REQ;
bool MlmeAssocReqSanity(VSMP_ADAPTER *, const void *msg, u32 len, MLME_ASSOC_REQ *);

// --- received frames ---------------------------------------------------------------------------------------------
bool PeerAddBAReqActionSanity(VSMP_ADAPTER *, const void *msg, u32 len, u8 *addr2);
bool PeerAddBARspActionSanity(VSMP_ADAPTER *, const void *msg, u32 len);
bool PeerDelBAActionSanity(VSMP_ADAPTER *, u8 wcid, const void *msg, u32 len);

struct PEER_AUTH {
    u8 Addr2[ADDR_LEN];
    u16 Alg, Seq, Status;
    u8 Challenge[128]; // challenge text of shared key authentication
};
bool PeerAuthSanity(VSMP_ADAPTER *, const void *msg, u32 len, PEER_AUTH *);

struct PEER_DEAUTH {
    u8 Addr1[ADDR_LEN], Addr2[ADDR_LEN], Addr3[ADDR_LEN];
    u16 Reason;
};
bool PeerDeauthSanity(VSMP_ADAPTER *, const void *msg, u32 len, PEER_DEAUTH *);
bool PeerDisassocSanity(VSMP_ADAPTER *, const void *msg, u32 len, PEER_DEAUTH *);

struct PEER_PROBE_REQ {
    u8 Addr2[ADDR_LEN];
    u8 SsidLen;
    char Ssid[SSID_LEN_MAX + 1];
};
static_assert(sizeof(PEER_PROBE_REQ) == 40);
bool PeerProbeReqSanity(VSMP_ADAPTER *, const void *msg, u32 len, PEER_PROBE_REQ *);

// Parses a beacon or probe response. The caller zeroes the BCN_IE_LIST and *elements_len before. Elements that the scan
// table stores are copied to "elements": all WPS elements as a single one, the others unchanged.
bool PeerBeaconAndProbeRspSanity(VSMP_ADAPTER *, const MLME_QUEUE_ELEM *, u32 len, u8 rx_channel, BCN_IE_LIST *,
                                 u16 *elements_len, u8 (&elements)[MAX_VIE_LEN]);

// element_body: a WMM parameter element without ID and length, 24 bytes
void parse_wmm_parameters(EDCA_SET *, std::span<const u8> element_body);

bool ChannelSanity(VSMP_ADAPTER *, u8 channel);

enum : u8 { // newest 802.11 standard that an access point supports, with its band
    NETTYPE_DS = 1,
    NETTYPE_OFDM5 = 2,
    NETTYPE_OFDM24 = 3,
    NETTYPE_OFDM5_N = 5,
    NETTYPE_OFDM24_N = 6,
    NETTYPE_OFDM5_AC = 7,
};
u8 NetworkTypeInUseSanity(const BSS_ENTRY *);
