// WDEV: one interface of the driver. It is a BSS of the access point, or a client link to another access point.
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

enum : u8 { // WDEV::PhyMode: the 802.11 modes of the interface, one bit for each
    WMODE_A = 0x01,
    WMODE_B = 0x02,
    WMODE_G = 0x04,
    WMODE_GN = 0x08,
    WMODE_AN = 0x10,
    WMODE_AC = 0x20,
    WMODE_2G = WMODE_B | WMODE_G | WMODE_GN,
    WMODE_5G = WMODE_A | WMODE_AN | WMODE_AC,
};

enum : u32 { // WDEV::ForbidTx: while any bit is set, the interface drops packets from the network stack
    FORBID_TX_NOT_READY = 0x1,
    FORBID_TX_SUSPENDED = 0x2,
};

constexpr u8 BCN_TX_IDLE = 1; // BCN_BUF::bcn_state: the beacon buffer is allocated. 0: there is no buffer

struct TIM_BUF { // TIM frame, which is separate from the beacon. It lists the stations for which packets are buffered.
    u8 bTimSntReq;
    NDIS_PACKET *TimPkt; // TX descriptor, then the TIM frame
    u8 TimIELocation;
};

// BCN_BUF::BcnUpdateMethod: whether the host or the firmware sends the beacons.
enum : u8 { BCN_UPDATE_LEGACY = 0, BCN_UPDATE_BY_HOST = 1, BCN_UPDATE_BY_FW = 2 };

struct BCN_BUF {
    u8 bBcnSntReq; // TRUE: the interface must send beacons
    u8 bcn_state;
    NDIS_PACKET *BeaconPkt; // TX descriptor, then the beacon frame
    u16 BeaconLen;          // length of the TX descriptor and the beacon frame together
    // TIM bitmap of the beacon: bit n stands for the station with AID n, and bit 0 for group frames. No bit is ever
    // set, because the chip buffers the packets for sleeping stations.
    u8 TimBitmaps[17];
    u16 TimIELocationInBeacon;
    TIM_BUF tim_buf;
    u16 CsaIELocationInBeacon;
    u8 CsaCount;        // channel switch count in the beacon's CSA element; 0: the beacon has no CSA element
    u8 BcnUpdateMethod; // BCN_UPDATE_*
    // Passes the composed beacon to the chip, or stops the beacon if bBcnSntReq is FALSE. bcn_buf_init() sets the
    // pointer.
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

struct DESIRED_HT_PHY_INFO { // HT and VHT settings that the interface may use
    u8 HtEnable;
    u8 MCSSet[16]; // one bit for each MCS
    u8 VhtEnable;
    u8 vht_bw; // VHT_BW_*
};

constexpr u32 TX_BURST_PRIO_NUM = 9;

constexpr u8 MCS_AUTO = 33;

struct DESIRED_TX_SETTING { // fixed transmit rate of a BSS or client link, instead of rate adaptation
    u16 MCS : 7;            // MCS_AUTO: the MCS is not fixed
    u16 reserved : 4;
    u16 FixedTxMode : 3; // FIXED_TXMODE_*
    u16 reserved2 : 2;
};

struct NET_COUNTERS { // traffic counters for the statistics of the interface's network device
    u32 RxCount, TxCount, ReceivedByteCount, TransmittedByteCount, RxErrorCount, TxErrorCount, mcPktsRx;
};

// Protection and TX bursts that one interface requests. The driver combines the requests of interfaces that share a
// band or an EDCA set, and sends the result to the chip.
struct IF_HW_CTRL {
    u32 ProtectModes;                   // PROTECT_* modes that associated stations and neighbouring networks require
    u32 ManualProtect;                  // PROTECT_* modes that a command has set
    u32 TxBurstPrios;                   // bit n: the interface requests a TX burst for priority n
    u16 TxBurstTxop[TX_BURST_PRIO_NUM]; // TXOP length of the burst for each priority, in units of 32 us
};

struct RX_TRACKING { // sender and TID of the last unicast QoS data frame or BlockAckReq that a client link has received
    u8 last_wcid, last_omac, last_tid;
    u16 last_sn[8];
    u32 switch_count;
};

enum : u8 { IGMP_SNOOP_AS_PROFILE = 0, IGMP_SNOOP_OFF = 1, IGMP_SNOOP_ON = 2 };

struct WDEV {
    NetDevice *if_dev;
    void *func_dev; // the MBSS_ENTRY or APCLI_ENTRY that contains this record
    VSMP_ADAPTER *sys_handle;
    s8 wdev_idx; // index in wdev_list; WDEV_NUM_MAX: the interface is not registered
    u8 func_idx; // index of the BSS in MBSSID, or of the client link in ApCliTab
    u8 tr_tb_idx;
    u32 wdev_type; // one WDEV_TYPE_* bit
    u8 PhyMode;    // WMODE_*
    u8 channel;    // primary channel
    u8 CentralChannel;
    u8 if_addr[ADDR_LEN]; // MAC address of the interface
    u8 bssid[ADDR_LEN];
    u32 if_up_down_state; // 1 while the interface is up
    u8 radio_on;          // TRUE after MlmeRadioOn(), FALSE after MlmeRadioOff(); the driver doesn't read the value
    u8 allow_beacon;      // TRUE: the BSS may send beacons
    u8 bss_ready;         // TRUE: the BSS accepts authentication and association requests
    u8 bWmmCapable, EdcaIdx;
    u8 IgmpSnoopEnable;
    // IGMP_SNOOP_* that a command has set. Until the interface is brought up again, this value is used instead of the
    // profile's.
    u8 IgmpSnoopByCommand;
    u8 rate_mode; // always 7 on client links; the driver doesn't read the value
    u32 ForbidTx;
    u8 OmacIdx;
    u8 csa_count;
    HDEV_OBJ *pHObj; // resources of the interface on its band; null: the interface is not bound to a band
    WLAN_CONFIG *wpf_cfg;
    WLAN_OPERATE *wpf_op;

    SEC_CONFIG SecConfig;
    u8 PortSecured; // PORT_*

    WIFISYS_DEV_INFO DevInfo;
    BSS_INFO_ARGUMENT bss_info_argument;
    IF_HW_CTRL asked;
    RX_TRACKING rx_tracking;
    BCN_BUF bcn_buf;

    // Data path functions for the type of the interface. Null: this type has no such function. tx_pkt_checker() returns
    // true if the packet may be sent, and sets the receiver's WCID.
    bool (*tx_pkt_checker)(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid);
    bool (*tx_pkt_handle)(VSMP_ADAPTER *, NDIS_PACKET *); // puts the packet into the software queues, or frees it
    void (*wdev_hard_tx)(VSMP_ADAPTER *, TX_BLK *);
    int (*rx_pkt_allowed)(VSMP_ADAPTER *, RX_BLK *);
    int (*rx_unused)(VSMP_ADAPTER *, RX_BLK *);
    void (*rx_ps_handle)(VSMP_ADAPTER *, RX_BLK *);
    bool (*rx_pkt_foward)(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *);
    void (*tx_pkt_ct_handle)(VSMP_ADAPTER *, NDIS_PACKET *, u8 que_idx, u8 user_priority);

    TX_RATE_WORD HTPhyMode, MaxHTPhyMode, MinHTPhyMode; // current, highest and lowest transmit setting of the interface
    TX_RATE_WORD MgmtTxRate;
    u8 SupRate[12], SupRateLen; // units of 500 kbit/s; bit 7 marks a basic rate
    u8 ExtRate[12], ExtRateLen;
    u8 DesireRate[12]; // units of 500 kbit/s; a 0 ends the list
    u8 bAutoTxRateSwitch;
    u8 MaxDesiredRate, MaxTxRate, MinTxRate, TxRate; // rate indexes
    u8 TxRateSwitchPending;
    DESIRED_HT_PHY_INFO DesiredHtPhyInfo;
    HT_CAPABILITY HtCapability; // HT capabilities that the interface announces
    DESIRED_HT_PHY DesiredHtPhy;
    u16 non_erp_sta; // number of associated stations that support only 802.11b
    u8 protection[3];
    u32 reset_word;
    u8 reset_byte;
};

inline bool nonerp_protection(const WDEV *wdev) { return wdev->non_erp_sta != 0; }
