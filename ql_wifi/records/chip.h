// Describes the chip to the rest of the driver: its capabilities (CHIP_CAP) and the tables of operations (CHIP_OPS,
// ARCH_OPS, PHY_OPS).
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/fw_cmd.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/rx_blk.h"
#include "ql_wifi/records/tx_blk.h"
#include "ql_wifi/records/wifisys.h"

struct ASSOC_REQ_INFO;
struct SEC_KEY_REQUEST;
struct RA_PARAM;

enum : u32 { // bits of CHIP_CAP::asic_feature_flags
    ASIC_CAP_MCS_LUT = 0x008,
    ASIC_CAP_DBDC = 0x020, // the chip can use both bands at the same time
    ASIC_CAP_MAC_CR_EXTRA = 0x080,
    ASIC_CAP_HW_DAMSDU = 0x100,
    ASIC_CAP_HOST_REORDER = 0x200, // the host restores the order of received frames; never checked
    ASIC_CAP_MCAST_TABLE = 0x400,
    ASIC_CAP_WMM_DETECT = 0x800,
};
enum : u32 { // bits of CHIP_CAP::phy_feature_flags
    PHY_CAP_24G = 0x0001,
    PHY_CAP_5G = 0x0002,
    PHY_CAP_HT = 0x0010,
    PHY_CAP_VHT = 0x0020,
    PHY_CAP_LDPC = 0x0200,
    PHY_CAP_BW160 = 0xC000,
};

// bit of CHIP_CAP::mcu_kind_flags: the chip runs firmware that the driver downloads
enum : u32 { MCU_KIND_DOWNLOAD = 0x4 };
constexpr u8 FW_DL_BY_DOWNLOAD_RING = 2;

struct CHIP_CAP {
    u8 txd_size, rxd_size;
    u8 tx_hw_hdr_len, rx_hw_hdr_len; // length of the descriptor in front of a frame, in bytes
    u32 asic_feature_flags, phy_feature_flags;
    u32 hif_type; // HIF_*
    u32 mcu_kind_flags;
    u32 rf_reg_access_type;
    u8 bbpRegTbSize;
    u32 rf_reg_count;
    u32 wtbl_entry_num;
    u8 mbss_max_num, bcn_slot_num;
    u8 vco_cal_mode;
    u8 txbf_support, snr_formula, max_path_num;
    u8 vht_tx_mcs_max, vht_rx_mcs_max; // highest supported MCS, as a code of the VHT MCS map; 2: MCS 9
    u16 efuse_map_start, efuse_map_end;
    // efuse_map_blocks: number of blocks in the eFuse; only logged. efuse_min_blocks: if this number of blocks or more
    // are free, the eFuse contains no EEPROM image.
    u8 efuse_map_blocks, efuse_min_blocks;
    const u8 *default_bin_image; // default EEPROM image, eeprom_size bytes
    const char *default_bin_file;
    u16 eeprom_size;
    u8 flash_image_loaded;
    u8 WPDMABurstSIZE;
    u8 pmf_enc_mode;
    u8 mcu_type, fwdl_hook_type;
    u8 need_load_fw, need_load_rom_patch;
    u32 rom_patch_addr;
    u8 fw_dl_type;
    u8 cmd_header_len, cmd_padding_len;
    // 1: the driver reads the firmware images from files below /lib/firmware. Never set, so the driver uses the
    // built-in images
    u8 fw_from_file;
    const u8 *fw_image;
    const char *fw_bin_file_name;
    const u8 *rom_patch_image;
    const char *rom_patch_bin_file_name;
    u32 rom_patch_len, fw_len;
    const u8 *cr4_fw_image;
    u32 cr4_fw_len;
    // Indexes of the chip's own MAC addresses: 0 for BSS 0, omac_ext_bss_start + n for any other BSS n, 1 + n for
    // client link n, and omac_rept_start + n for repeater client n.
    u8 omac_hw_num, omac_range_end, omac_ext_bss_start, omac_rept_start;
    u8 max_rept_num;
    u8 bcn_offload;
    u8 TmrVer;
    u8 ht_ba_win_size_max, ht_ampdu_factor;
    u8 vht_max_mpdu_len, vht_ampdu_exp;
    u8 g_band_vht, fw_rate_adapt;
    u8 rate_alg; // initial value of VSMP_ADAPTER::RateAlg, which selects the rate adaptation algorithm
    u8 wmm_set_num;
    // port and queue of the commands that contain a piece of a firmware image
    u16 ext_cmd_port_queue;
    u8 hw_amsdu, auto_ba;
    u8 ps_handling;    // 2: the firmware handles the power save of stations
    u8 rx_ddone_check; // 1: a received frame may span several descriptors
    // For a frame with a token, the ring's descriptor covers at most this many bytes of the payload. The address of the
    // whole payload is in the TXP (CT_TxP_Info).
    u16 tx_first_buf_max;
};

// --- parameters of the operations ---------------------------------------------------------------------------
struct CHANNEL_SWITCH_CFG {
    u8 ControlChannel;
    u8 ControlChannel2; // centre of the second 80 MHz segment of an 80+80 MHz channel; not a control channel
    u8 CentralChannel;
    u8 Bw; // BW_*
    u8 TxStream, RxStream;
    u8 bScan;
    // 1: the firmware skips the TX calibration, because a CAC runs on the channel. Ignored if bScan is set
    u8 bDnlCal;
    u8 BandIdx;
    u8 Channel_Band; // set only in test mode; not 0: the channel is on 5 GHz
    u32 OutbandFreq;
};

struct STA_REC_CFG {
    u8 BssIndex, WlanIdx, ConnectionState, MuarIdx;
    u32 ConnectionType, EnableFeature;
    u8 IsNewSta;
    WDEV *pWdev;
    MAC_TABLE_ENTRY *pEntry;
    const RA_PARAM *pRaParam;
};

enum : u32 { BA_SESSION_ORIGINATOR = 1, BA_SESSION_RECIPIENT = 2 };

struct BA_CTRL { // starts or ends a block-ack session in the chip's station table
    u8 Wcid, Tid, BaWinSize, isAdd, band_idx;
    u32 BaSessionType;
    u8 PeerAddr[ADDR_LEN];
    u16 Sn;
};

struct STA_REC_BA_CFG {
    u8 MuarIdx, BssIdx, WlanIdx, Tid;
    u8 BaDirection; // BA_SESSION_*
    u8 BaEnable;    // 1 << Tid: starts the session. 0: ends the session
    u8 AmsduCap;    // 1: we may send A-MSDUs in the session. Used only if we are the originator
    u16 BaStartSeq; // BaStartSeq, BaWinSize: first sequence number and window size of the session
    u16 BaWinSize;
};

enum : u32 { // values of WCID_TABLE_INFO::EntryKind
    WCID_KIND_STA_OF_STA = 0,
    WCID_KIND_STA_OF_AP = 1,
    WCID_KIND_REPEATER = 2,
    WCID_KIND_GROUP = 3,
    WCID_KIND_GROUP_OF_APCLI = 4,
    WCID_KIND_ROOT_AP = 5,
    WCID_KIND_FOUR_ADDRESS = 6,
};

struct WCID_TABLE_INFO { // one peer's entry in the chip's station table
    u16 Wcid, Aid;
    u8 BssIdx, MacAddrIdx, SmpsMode, MpduDensity, MaxRAmpduFactor, AadOmByte;
    u32 EntryKind;
    u8 Addr[ADDR_LEN];
    u32 CipherSuit;
    u8 PfmuIdx, SpeIdx, Gid;
    u8 TiBf, TeBf, TiBfVht, TeBfVht;
    u8 SupportHT, SupportVHT, SupportRDG, SupportQos;
    u8 DisRxHdrTrans, IsReset;
};

struct PROTECT_CFG { // protection settings of one band
    u8 band, long_nav, mm, gf, rifs, bw40, bw80, bw160;
    u16 erp; // bit mask of the ERP modes that are protected
};

struct TX_CNT_INFO {
    u32 TxCount, TxFailCount;
    // Four counters: frames sent at the first rate, failed at the first rate, sent at the second, failed at the second.
    // They are never read.
    u16 RateCount[4];
};

// Parameters of the beamforming operations; a caller sets only the fields that its operation reads.
struct TXBF_CAP_CFG {
    u8 PhyMode, Bw;
    u16 Channel;
    u8 TxPathNum, RxPathNum;
    u8 ETxBfEn, ITxBfEn;
    u16 Reserved, Wcid;
    MAC_TABLE_ENTRY *pEntry;
    WDEV *pWdev;
    u8 *pHtTxBFCap;  // 4 bytes: the HT Transmit Beamforming Capabilities field
    u8 *pVhtCapInfo; // 4 bytes: the VHT Capabilities Information field
    u32 ETxBfEnCond; // 0: off, 2: beamformer only, 3: beamformee only, other values: both
    u8 ETxBfNoncompress, ETxBfIncapable;
};

// --- CHIP_OPS: hooks of the chip -----------------------------------------------------------------------------
struct CHIP_OPS {
    // IoRead32Hook and IoWrite32Hook replace the register access through the mapped window. Most hooks of this struct
    // may be null, which their callers check. FillCmdHeader and KickOutCmdMsg must be set before the first firmware
    // command.
    u32 (*IoRead32Hook)(const VSMP_ADAPTER *, u32 offset);
    void (*IoWrite32Hook)(const VSMP_ADAPTER *, u32 offset, u32 value);
    void (*eeinit)(VSMP_ADAPTER *);
    void (*eeread)(VSMP_ADAPTER *, u16 offset, u16 *value);
    Status (*eewrite)(VSMP_ADAPTER *, u16 offset, u16 value);
    bool (*eeread_with_range)(VSMP_ADAPTER *, u16 start, u16 length, u8 *data);
    Status (*eewrite_with_range)(VSMP_ADAPTER *, u16 start, u16 length, const u8 *data);
    void (*ITxBfDivCal)(VSMP_ADAPTER *, s32 parameter, u8, u8);
    Status (*LoadRomPatch)(VSMP_ADAPTER *);
    void (*EraseRomPatch)(VSMP_ADAPTER *);
    Status (*LoadFw)(VSMP_ADAPTER *);
    void (*EraseFw)(VSMP_ADAPTER *);
    Status (*FwRestartCheck)(VSMP_ADAPTER *);
    void (*ResetMcuViaWdt)(VSMP_ADAPTER *);
    void (*AsicRfInit)(VSMP_ADAPTER *);
    void (*AsicBbpInit)(VSMP_ADAPTER *);
    void (*AsicMacInit)(VSMP_ADAPTER *);
    void (*AsicRfTurnOff)(VSMP_ADAPTER *);
    void (*AsicRadioOn)(VSMP_ADAPTER *, u8 stage);
    void (*AsicHaltAction)(VSMP_ADAPTER *);
    void (*EnableGreenAP)(VSMP_ADAPTER *, u8 band);
    void (*DisableGreenAP)(VSMP_ADAPTER *, u8 band);
    void (*ChipBBPAdjust)(VSMP_ADAPTER *, u8 channel);
    void (*ChipAGCInit)(VSMP_ADAPTER *, u8 bandwidth);
    void (*ChipBbpInitFromEEPROM)(VSMP_ADAPTER *);
    void (*ApPeriodicHook[3])(VSMP_ADAPTER *); // called once a second; null for this chip
    Status (*ChipSwitchChannel)(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);
    void (*AntennaDefaultReset)(VSMP_ADAPTER *, u16 *antenna);
    void (*AsicSetRxAntHook)(VSMP_ADAPTER *, u8 ant);
    bool (*CheckIsCalFreeIC)(VSMP_ADAPTER *);
    bool (*CalFreeDataGet)(VSMP_ADAPTER *);
    Status (*CheckCalFreeMerge)(VSMP_ADAPTER *);
    Status (*MCUCtrlInit)(VSMP_ADAPTER *);
    void (*MCUCtrlExit)(VSMP_ADAPTER *);
    void (*FwInit)(VSMP_ADAPTER *);
    void (*FwExit)(VSMP_ADAPTER *);
    Status (*KickOutCmdMsg)(VSMP_ADAPTER *, CMD_MSG *);
    void (*FillCmdHeader)(CMD_MSG *, NDIS_PACKET *);
    void (*PatchChecksumCalc)(VSMP_ADAPTER *, u32 length);
    u16 (*PatchChecksumGet)(VSMP_ADAPTER *);
    void (*RxEventHandler)(VSMP_ADAPTER *, const u8 *event, NDIS_PACKET *); // event: begins with its FW_RXD
    void (*ShowPwrInfo)(VSMP_ADAPTER *);
    void (*FillEfuseBufferMode)(VSMP_ADAPTER *, void *payload);
    Status (*SendCmdMsg)(VSMP_ADAPTER *, CMD_MSG *);
    void (*FwPrepare)(VSMP_ADAPTER *);
    u8 (*GetRfIcByBand)(VSMP_ADAPTER *, u32 band);
    void (*TxBFInit)(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const ASSOC_REQ_INFO *, u8 explicit_capable);
    bool (*ClientSupportsETxBF)(VSMP_ADAPTER *, const u8 *ht_txbf_cap);     // ht_txbf_cap: 4 bytes
    bool (*ClientSupportsVhtETxBF)(VSMP_ADAPTER *, const u8 *vht_cap_info); // vht_cap_info: 4 bytes
    void (*SetETxBFCap)(VSMP_ADAPTER *, const TXBF_CAP_CFG *);
    void (*SetVHTETxBFCap)(VSMP_ADAPTER *, const TXBF_CAP_CFG *);
    bool (*BfStaRecUpdate)(VSMP_ADAPTER *, WDEV *, u8 bss_idx, u8 wcid);
    bool (*BfStaRecRelease)(VSMP_ADAPTER *, u8 bss_idx, u8 wcid);
    Status (*BfPfmuMemAlloc)(VSMP_ADAPTER *, u8 su_mu, u8 wcid);
    Status (*BfPfmuMemRelease)(VSMP_ADAPTER *, u8 wcid);
    Status (*TxBfHwEnStatusUpdate)(VSMP_ADAPTER *, u8 ebf, u8 ibf);
    Status (*TxBfTxApplyCtrl)(VSMP_ADAPTER *, u8 wcid, u8 ebf, u8 ibf, u8 mu_tx, u8 phase_cal);
    Status (*TxBfApClientCluster)(VSMP_ADAPTER *, u8 wcid, u8 pfmu_idx);
    Status (*TxBfReptClonedStaToNormalSta)(VSMP_ADAPTER *, u8 wcid, u8 cli_idx);
    void (*SmartCarrierSense)(VSMP_ADAPTER *);
    void (*SetSCS)(VSMP_ADAPTER *, u8 band, u32 value);
    void (*HeartBeatCheck)(VSMP_ADAPTER *);
};

// --- ARCH_OPS: operations of the MAC ---------------------------------------------------------------------------
struct ARCH_OPS {
    u32 (*archGetCrcErrCnt)(VSMP_ADAPTER *);
    u32 (*archGetCCACnt)(VSMP_ADAPTER *);
    u32 (*archGetChBusyCnt)(VSMP_ADAPTER *, u8 band);
    void (*archSetAutoFallBack)(VSMP_ADAPTER *, int enable);
    void (*archAutoFallbackInit)(VSMP_ADAPTER *);
    Status (*archUpdateProtect)(VSMP_ADAPTER *, const PROTECT_CFG *);
    Status (*archUpdateRtsThld)(VSMP_ADAPTER *, WDEV *, u8 pkt_thld, u32 len_thld);
    bool (*archSetRDG)(VSMP_ADAPTER *, u8 wcid, u8 band, u8 init, u8 responder);
    void (*archSwitchChannel)(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);
    void (*archResetBBPAgent)(VSMP_ADAPTER *);
    Status (*archDevInfoUpdate)(VSMP_ADAPTER *, u8 omac, const u8 *addr, u8 band, u8 active, u32 features);
    Status (*archBssInfoUpdate)(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
    Status (*archStaRecUpdate)(VSMP_ADAPTER *, STA_REC_CFG);
    Status (*archDelWcidTab)(VSMP_ADAPTER *, u8 wcid);
    Status (*archSetWcidAAD_OM)(VSMP_ADAPTER *, u8 wcid, u8 value);
    Status (*archAddRemoveKeyTab)(VSMP_ADAPTER *, const SEC_KEY_REQUEST *);
    void (*archEnableBeacon)(VSMP_ADAPTER *);
    void (*archDisableBeacon)(VSMP_ADAPTER *);
    void (*archSetMbssMode)(VSMP_ADAPTER *, u8 num);
    Status (*archSetReptFuncEnable)(VSMP_ADAPTER *, u8 enable);
    Status (*archInsertRepeaterEntry)(VSMP_ADAPTER *, u8 cli_idx, const u8 *addr);
    Status (*archRemoveRepeaterEntry)(VSMP_ADAPTER *, u8 cli_idx);
    Status (*archInsertRepeaterRootEntry)(VSMP_ADAPTER *, u8 muar_pair, const u8 *addr, u8 rept_idx);
    void (*archSetRxFilter)(VSMP_ADAPTER *, const void *filter);
    void (*archSetPiggyBack)(VSMP_ADAPTER *, int enable);
    void (*archSetPreTbtt)(VSMP_ADAPTER *, u8 enable, u8 hw_bssid);
    void (*archSetGPTimer)(VSMP_ADAPTER *, int enable, u32 value);
    void (*archSetChBusyStat)(VSMP_ADAPTER *, int enable);
    bool (*archGetTsfTime)(VSMP_ADAPTER *, u32 *high, u32 *low, u8 hw_bssid);
    void (*archDisableSync)(VSMP_ADAPTER *, u8 band);
    void (*archSetSyncModeAndEnable)(VSMP_ADAPTER *, u16 beacon_period, u8 hw_bssid, u8 op_mode);
    void (*archDisableBcnSntReq)(VSMP_ADAPTER *, WDEV *);
    void (*archEnableBcnSntReq)(VSMP_ADAPTER *, WDEV *);
    Status (*archSetWmmParam)(VSMP_ADAPTER *, u8 wmm_set, u32 ac, u32 type, u32 value);
    Status (*archSetEdcaParm)(VSMP_ADAPTER *, const EDCA_SET *);
    u32 (*archGetWmmParam)(VSMP_ADAPTER *, u32 ac, u32 type);
    void (*archSetRetryLimit)(VSMP_ADAPTER *, u32 type, u32 limit);
    u32 (*archGetRetryLimit)(VSMP_ADAPTER *, u32 type);
    Status (*archSetSlotTime)(VSMP_ADAPTER *, u8 slot, u8 sifs, u8 band);
    void (*archSetMacMaxLen)(VSMP_ADAPTER *);
    void (*archGetTxTsc)(VSMP_ADAPTER *, WDEV *, u8 *tsc);
    void (*archAddSharedKeyEntry)(VSMP_ADAPTER *, u8 bss, u8 key_idx, const void *key);
    void (*archRemoveSharedKeyEntry)(VSMP_ADAPTER *, u8 bss, u8 key_idx);
    void (*archAddPairwiseKeyEntry)(VSMP_ADAPTER *, u8 wcid, const void *key);
    void (*archRemovePairwiseKeyEntry)(VSMP_ADAPTER *, u8 wcid);
    void (*archUpdateWCIDIVEIV)(VSMP_ADAPTER *, u8 wcid, u32 iv, u32 eiv);
    void (*archUpdateWcidAttributeEntry)(VSMP_ADAPTER *, u8 bss, u8 key_idx, u32 cipher, u8 wcid, u8 key_type);
    void (*archSetRtsSignalTA)(VSMP_ADAPTER *, u8 band, u8 enable);
    void (*archSetRxStream)(VSMP_ADAPTER *, u32 streams, u8 band);
    void (*archSetTxStream)(VSMP_ADAPTER *, u32 streams, u8 op_mode, u8 up);
    void (*archSetBW)(VSMP_ADAPTER *, int bw, u8 band);
    void (*archSetCtrlCh)(VSMP_ADAPTER *, u8 ext_cha);
    void (*archWaitMacTxRxIdle)(VSMP_ADAPTER *);
    Status (*archSetMacTxRx)(VSMP_ADAPTER *, int path, u8 enable, u8 band);
    bool (*archWaitPDMAIdle)(VSMP_ADAPTER *, int rounds, int delay_us);
    bool (*archCheckDMAIdle)(VSMP_ADAPTER *);
    void (*archSetMacWD)(VSMP_ADAPTER *);
    bool (*archTOPInit)(VSMP_ADAPTER *);
    Status (*archSetTmrCR)(VSMP_ADAPTER *, u8 role, u8 band);
    void (*archSetMbssWdevIfAddr)(VSMP_ADAPTER *, int idx, u8 *addr, int opmode);
    bool (*archSetMbssHwCRSetting)(VSMP_ADAPTER *, u8 idx, u8 enable);
    bool (*archSetExtTTTTHwCRSetting)(VSMP_ADAPTER *, u8 idx, u8 enable);
    void (*archSetExtMbssEnableCR)(VSMP_ADAPTER *, u8 idx, u8 enable);
    Status (*archSetDbdcCtrl)(VSMP_ADAPTER *, DBDC_BAND_CTRL *);
    Status (*archGetDbdcCtrl)(VSMP_ADAPTER *, DBDC_BAND_CTRL *);
    void (*archUpdateWtblVhtInfo)(VSMP_ADAPTER *, u8 wcid, const u8 *vht);
    Status (*archUpdateRxWCIDTable)(VSMP_ADAPTER *, WCID_TABLE_INFO);
    void (*archUpdateClientBfCap)(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
    void (*archUpdateBASession)(VSMP_ADAPTER *, BA_CTRL);
    u16 (*archGetTidSn)(VSMP_ADAPTER *, u8 wcid, u8 tid);
    Status (*archUpdateStaRecBa)(VSMP_ADAPTER *, STA_REC_BA_CFG);
    void (*archSetSMPS)(VSMP_ADAPTER *, u8 wcid, u8 smps);
    Status (*archRxHeaderTransCtl)(VSMP_ADAPTER *, u8 enable, u8 bssid, u8 sta, u8 rm_vlan, u8 swap);
    Status (*archRxHeaderTaranBLCtl)(VSMP_ADAPTER *, u32 index, u8 enable, u32 ether_type);
    u16 (*archFillRxBlkAndPktProcess)(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
    Status (*archMcastEntryInsert)(VSMP_ADAPTER *, const u8 *group, u8 bss, u8 type, const u8 *member, NetDevice *,
                                   u8 member_wcid);
    Status (*archMcastEntryDelete)(VSMP_ADAPTER *, const u8 *group, u8 bss, const u8 *member, NetDevice *,
                                   u8 member_wcid);
    Status (*archRtsOnOff)(VSMP_ADAPTER *, u8 band, u32 pkt_thld, u32 len_thld, u8 enable);
    Status (*archAmpduEfficiencyAdjust)(VSMP_ADAPTER *, u32 wmm_set, u8 value);
};

// --- PHY_OPS: operations of the PHY -------------------------------------------------------------------------------
struct PHY_OPS {
    bool (*bbp_is_ready)(VSMP_ADAPTER *);
    u8 (*get_random_seed)(VSMP_ADAPTER *);
    void (*filter_coefficient_ctrl)(VSMP_ADAPTER *, u8 channel);
    u8 (*bbp_set_agc)(VSMP_ADAPTER *, u8 agc, u8 chain);
    void (*bbp_get_agc)(VSMP_ADAPTER *, s8 *agc, u8 chain);
    void (*bbp_set_mmps)(VSMP_ADAPTER *, int reduce);
    bool (*bbp_set_bw)(VSMP_ADAPTER *, u8 bw); // returns true if the PHY supports the channel width
    void (*bbp_set_ctrlch)(VSMP_ADAPTER *, u8 ext_cha);
    void (*bbp_set_rxpath)(VSMP_ADAPTER *, int paths);
    void (*bbp_set_txdac)(VSMP_ADAPTER *, int dac);
    void (*bbp_tx_comp_init)(VSMP_ADAPTER *, int mode);
    void (*bbp_get_temp)(VSMP_ADAPTER *, s8 *temperature);
    Status (*bbp_init)(VSMP_ADAPTER *);
    bool (*ShowPartialBBP)(VSMP_ADAPTER *, u32 start, u32 end);
    bool (*ShowAllBBP)(VSMP_ADAPTER *);
    bool (*ShowPartialRF)(VSMP_ADAPTER *, u32 start, u32 end);
    bool (*ShowAllRF)(VSMP_ADAPTER *);
    u8 (*AutoCh)(VSMP_ADAPTER *, u32 alg, u8 is_5g);
    void (*Smart_Carrier_Sense)(VSMP_ADAPTER *);
};

// Heartbeat counters of the chip's two processors at the last check. A processor has stopped if its counter stays
// unchanged in two checks in a row. After one check without a change, the inverted counter is stored here.
struct HEART_BEAT {
    u32 N9, Cr4;
    // 1: a stopped processor was reported. The driver then makes no further checks until the card opens again
    u8 Stopped;
};

struct THERMAL_PROTECT_CFG {
    u8 HighEn;
    s8 HighTempTh;
    u8 LowEn;
    s8 LowTempTh;
    u32 RechkTimer;
    u8 RFOffEn;
    s8 RFOffTh;
};

constexpr u32 STA_REC_HISTORY_NUM = 200;
// A station record that was sent to the firmware. It contains no pointers, because the station may have been deleted
// since.
struct STA_REC_HISTORY {
    u8 BssIndex, WlanIdx, ConnectionState, MuarIdx;
    u32 ConnectionType, EnableFeature;
};

struct ChipTables {
    // Identification words of the chip. The low bytes of MACVersion and FwVersion contain the silicon revision (see
    // CHIP_REV_E3). FwVersion is not the version of the firmware: it selects the firmware that the driver loads.
    u32 ChipID, MACVersion, HwRevision, FwVersion;
    CHIP_CAP chipCap;
    CHIP_OPS chipOps;
    ARCH_OPS archOps;
    const PHY_OPS *phy_op;
    s8 RssiOffset[2][4]; // dB, by band (1: 5 GHz) and receive chain; always 0, since this chip corrects its RSSI values
    u8 LnaGain;
    u8 TunedChannel[HDEV_BAND_NUM]; // centre channel to which each band's radio is tuned, also during a scan
    u8 TunedBands;                  // bit n: the last channel switch of band n succeeded. Scans don't change this bit
    Semaphore SwitchLock;           // held while a channel switch is in progress
    // Bit n: the chip delays the beacons (ExtMbssOffsetBitmap) or the TIM frames (ExtTtttOffsetBitmap) of BSS n.
    u32 ExtMbssOffsetBitmap, ExtTtttOffsetBitmap;
    u8 SegmentedLogDump;
    // MAC addresses of the additional BSSs, from the profile keys MacAddress1 to MacAddress15, or derived from the
    // card's address. All zeros: not set.
    u8 MbssAddress[MAX_MBSSID_NUM][ADDR_LEN];
    u8 RxHdrTrans; // 1: the chip translates received frames to 802.3
    u8 BfDefault;  // index of the beamforming profile that a new entry of the station table begins with
    THERMAL_PROTECT_CFG ThermalProtect; // the last settings that the firmware accepted; never read
    HEART_BEAT HeartBeat;
    u32 StaRecTotal, StaRecIdx;
    STA_REC_HISTORY StaRecHistory[STA_REC_HISTORY_NUM];
};
