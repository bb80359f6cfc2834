// One interface of the driver: a BSS of the access point or an AP-client link.
#pragma once

#include "ql_wifi/records/capabilities.h"
#include "ql_wifi/records/lists.h"
#include "ql_wifi/records/rates.h"
#include "ql_wifi/records/security.h"
#include "ql_wifi/records/wifisys.h"

struct HDEV_OBJ;
struct RX_BLK;
struct TX_BLK;
struct WLAN_CONFIG;
struct WLAN_OPERATE;
struct MAC_TABLE_ENTRY;

enum : u32 {
    WDEV_TYPE_AP = 1,
    WDEV_TYPE_STA = 2,
    WDEV_TYPE_ADHOC = 4,
    WDEV_TYPE_WDS = 8,
    WDEV_TYPE_MESH = 16,
    WDEV_TYPE_GO = 32,
    WDEV_TYPE_GC = 64,
    WDEV_TYPE_APCLI = 128,
    WDEV_TYPE_REPEATER = 256,
    WDEV_TYPE_P2P_DEVICE = 512,
};

enum : u8 { // PhyMode: wireless-mode bits
    WMODE_A = 0x01,
    WMODE_B = 0x02,
    WMODE_G = 0x04,
    WMODE_GN = 0x08,
    WMODE_AN = 0x10,
    WMODE_AC = 0x20,
    WMODE_2G = WMODE_B | WMODE_G | WMODE_GN,
    WMODE_5G = WMODE_A | WMODE_AN | WMODE_AC,
};

enum : u32 { // ForbidTx: packets are dropped while any bit is set
    FORBID_TX_NOT_READY = 0x1,
    FORBID_TX_SUSPENDED = 0x2,
};

constexpr u8 BCN_TX_IDLE = 1; // bcn_state; 0: there is no buffer

struct TIM_BUF { // a TIM frame apart from the beacon: it names the stations that have to fetch packets
    u8 bTimSntReq;
    NDIS_PACKET *TimPkt; // the descriptor's room, then the frame
    u8 TimIELocation;
};

// BcnUpdateMethod: the sender of beacons.
enum : u8 { BCN_UPDATE_LEGACY = 0, BCN_UPDATE_BY_HOST = 1, BCN_UPDATE_BY_FW = 2 };

struct BCN_BUF {
    u8 bBcnSntReq; // the interface is to send beacons
    u8 bcn_state;
    NDIS_PACKET *BeaconPkt; // the descriptor's room, then the frame
    u16 BeaconLen;          // of both, as composed last
    u8 TimBitmaps[17];      // a bit for each station that has packets here; bit 0: group traffic
    u16 TimIELocationInBeacon;
    TIM_BUF tim_buf;
    u16 CsaIELocationInBeacon;
    u8 CsaCount;          // count of the channel switch announcement; 0: the beacon has none
    u8 BcnUpdateMethod;   // BCN_UPDATE_*
    u8 ResendPending;     // 1: the firmware did not take the beacon or the BSS record. Repeated in the next second
    u8 BeaconStopRefused; // 1: the firmware refused to stop the beacon, which is still sent
    // Gives a rebuilt beacon to the chip. Set when the buffer is made.
    void (*archUpdateBeaconToAsic)(VSMP_ADAPTER *, WDEV *, u32 frame_len, u32 update_pos, u8 is_tim);
};

struct DESIRED_HT_PHY {
    u16 MimoPs : 2;
    u16 GF : 1;
    u16 ShortGI20 : 1;
    u16 ShortGI40 : 1;
    u16 TxSTBC : 1;
    u16 RxSTBC : 2;
    u16 AmsduEnable : 1;
    u16 AmsduSize : 1;
    u16 reserved : 6;
    u16 MaxRAmpduFactor : 2;
    u16 MpduDensity : 3;
    u16 reserved2 : 11;
};

struct DESIRED_HT_PHY_INFO { // HT and VHT as the interface may use them
    u8 HtEnable;
    u8 MCSSet[16]; // one bit for each MCS
    u8 VhtEnable;
    u8 vht_bw; // VHT_BW_*
};

constexpr u32 TX_BURST_PRIO_NUM = 9;

constexpr u8 MCS_AUTO = 33;

struct DESIRED_TX_SETTING { // of a BSS or a link; overrules the rate adaptation
    u16 MCS : 7;            // MCS_AUTO: none
    u16 reserved : 4;
    u16 FixedTxMode : 3; // FIXED_TXMODE_*
    u16 reserved2 : 2;
};

struct NET_COUNTERS { // as the statistics callback reports them
    u32 RxCount, TxCount, ReceivedByteCount, TransmittedByteCount, RxErrorCount, TxErrorCount, mcPktsRx;
};

struct IF_HW_CTRL {                     // what one interface asks for. The chip gets the sum for all interfaces
    u32 ProtectModes;                   // PROTECT_*, because of its stations
    u32 ManualProtect;                  // PROTECT_*, set by a command
    u32 TxBurstPrios;                   // a bit for each priority that asks for a burst
    u16 TxBurstTxop[TX_BURST_PRIO_NUM]; // length of these bursts, units of 32 us
};

struct RX_TRACKING { // the last station that a client interface heard
    u8 last_wcid, last_omac, last_tid;
    u16 last_sn[8];
    u32 switch_count;
};

enum : u8 { IGMP_SNOOP_AS_PROFILE = 0, IGMP_SNOOP_OFF = 1, IGMP_SNOOP_ON = 2 };

struct WDEV {
    NetDevice *if_dev;
    void *func_dev; // the MBSS_ENTRY or APCLI_ENTRY that holds this record
    VSMP_ADAPTER *sys_handle;
    s8 wdev_idx; // slot in wdev_list; WDEV_NUM_MAX: not registered
    u8 func_idx; // index within its kind
    u8 tr_tb_idx;
    u32 wdev_type; // one WDEV_TYPE_* bit
    u8 PhyMode;    // WMODE_*
    u8 channel;    // the primary one
    u8 CentralChannel;
    u8 if_addr[ADDR_LEN]; // its own address
    u8 bssid[ADDR_LEN];
    u32 if_up_down_state; // 1 while up
    u8 radio_on;          // as last asked for
    u8 allow_beacon;      // the BSS may send beacons
    u8 bss_ready;         // associations are accepted
    u8 bWmmCapable, EdcaIdx;
    u8 IgmpSnoopEnable;
    u8 IgmpSnoopByCommand; // IGMP_SNOOP_*: holds until the interface comes up again, instead of the profile's value
    u8 rate_mode;          // 7 on AP-client links
    u32 ForbidTx;
    u8 OmacIdx;
    u8 csa_count;
    HDEV_OBJ *pHObj; // its band object while it is bound
    WLAN_CONFIG *wpf_cfg;
    WLAN_OPERATE *wpf_op;

    SEC_CONFIG SecConfig;
    u8 PortSecured; // PORT_*

    WIFISYS_DEV_INFO DevInfo;
    BSS_INFO_ARGUMENT bss_info_argument;
    IF_HW_CTRL asked;
    RX_TRACKING rx_tracking;
    BCN_BUF bcn_buf;

    // The data path's operations, installed by type; null where a type has none.
    u8 (*tx_pkt_checker)(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid); // TRUE: may be sent
    int (*tx_pkt_handle)(VSMP_ADAPTER *, NDIS_PACKET *);                   // into the software queues
    int (*wdev_hard_tx)(VSMP_ADAPTER *, TX_BLK *);
    int (*rx_pkt_allowed)(VSMP_ADAPTER *, RX_BLK *);
    int (*rx_unused)(VSMP_ADAPTER *, RX_BLK *);
    int (*rx_ps_handle)(VSMP_ADAPTER *, RX_BLK *);
    int (*rx_pkt_foward)(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *);
    int (*tx_pkt_ct_handle)(VSMP_ADAPTER *, NDIS_PACKET *, u8 que_idx, u8 user_priority);

    TX_RATE_WORD HTPhyMode, MaxHTPhyMode, MinHTPhyMode; // the interface's own transmit setting, and its limits
    TX_RATE_WORD MgmtTxRate;
    u8 SupRate[12], SupRateLen; // units of 500 kbit/s; bit 7: a basic rate
    u8 ExtRate[12], ExtRateLen;
    u8 DesireRate[12]; // 0: end
    u8 bAutoTxRateSwitch;
    u8 MaxDesiredRate, MaxTxRate, MinTxRate, TxRate; // rate indexes
    u8 TxRateSwitchPending;
    DESIRED_HT_PHY_INFO DesiredHtPhyInfo;
    HT_CAPABILITY HtCapability; // as the interface announces it
    DESIRED_HT_PHY DesiredHtPhy;
    u16 non_erp_sta; // stations that speak 802.11b alone
    u8 protection[3];
    u32 reset_word;
    u8 reset_byte;
};
