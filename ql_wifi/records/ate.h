// The factory test mode (ATE) of a card: the settings of a test, its results, and the values that the end of the test
// restores. The code is in ql_wifi/test_mode.
#pragma once

#include "ql_wifi/records/frame.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/task.h"

// True: the card is in test mode and carries no normal traffic. The data path calls this for each frame.
inline bool ate_running(const AdapterFrame *pAd)
{
    return __atomic_load_n(&pAd->Flags, __ATOMIC_RELAXED) & fVSMP_ADAPTER_TEST_MODE;
}

enum : u32 { // bits of ATE_BAND_INFO::Mode
    ATE_MODE_BIT_START = 0x1,
    // Set from the start of test frames until a command stops them, even if the last frame was sent long before. The
    // private command "ATE" also sets this bit for a carrier or tone.
    ATE_MODE_BIT_TXFRAME = 0x2,
    ATE_MODE_BIT_RXFRAME = 0x4,
    ATE_MODE_BIT_TXCONT = 0x8,
    ATE_MODE_BIT_TXCARR = 0x10,
    ATE_MODE_BIT_TXCARS = 0x20,
    ATE_MODE_BIT_MPS = 0x40, // a sequence of test frames is being sent (MPS_CB)
    ATE_MODE_BIT_RFTEST_SUB = 0x80,
    ATE_MODE_BIT_STOP = 0x100, // the test mode is off
    ATE_MODE_BIT_RFTEST = 0x200,
    // Used only on band 0. Set while the factory tool has started a beamforming calibration and has not read its final
    // result yet.
    ATE_MODE_BIT_IBF_PENDING = 0x400,
    ATE_MODE_BIT_RFTEST3 = 0x800,

    // All bits of the firmware's RF test. If the test mode is started a second time, these bits stay set: otherwise,
    // the stop would not end the RF test.
    ATE_MODE_RFTEST = ATE_MODE_BIT_RFTEST_SUB | ATE_MODE_BIT_RFTEST | ATE_MODE_BIT_RFTEST3,
};

// --- multi-packet sequences (MPS): lists of items, each with its own number of test frames and its own settings ----
constexpr u32 ATE_MAX_MPS_ITEMS = 1024;

enum : u32 { // parameter "type" of QL_MPSSetParm(): the setting that the function changes in all items of a sequence
    ATE_MPS_PARAM_ITEM = 0,
    ATE_MPS_PARAM_PHYMODE = 1,
    ATE_MPS_PARAM_PATH = 2,
    ATE_MPS_PARAM_RATE = 3,
    ATE_MPS_PARAM_PAYLOAD_LEN = 4,
    ATE_MPS_PARAM_PKT_CNT = 5,
    ATE_MPS_PARAM_PWR = 6,
    ATE_MPS_PARAM_NSS = 8,
    ATE_MPS_PARAM_PKT_BW = 9,
};

struct MPS_SETTING {
    u32 phy; // bits 24 to 27: PHY mode, 8 to 23: TX path, 0 to 7: rate
    u32 pkt_len, pkt_cnt, pwr, nss, pkt_bw;
};

struct MPS_CB {
    SpinLock lock; // taken with BhLock
    u32 mps_cnt;
    u8 running;  // 1: test frames of the sequence's current item are being sent
    u32 ref_idx; // index of the next item to load; the first item has index 1
    // The items of the sequence, from element 1 on. Element 0 is a mask of the settings that commands have given to the
    // items. The band keeps its own value of every other setting. Null: there is no sequence.
    MPS_SETTING *mps_setting;
};

// --- settings of a test on one band ---------------------------------------------------------------------------------
constexpr u32 ATE_TEST_BUF_LEN = 16383; // longest buffer that a descriptor of a TX ring can announce (DESC_SDLEN1)
constexpr u32 ATE_PATTERN_MAX = 128;
constexpr u32 ATE_HEADER_LEN = 32;
// Value of TxCount for a transmission that continues until it is stopped. Some commands accept 0 in place of this
// value.
constexpr u32 ATE_TX_ENDLESS = 0x8FFFFFFF;

struct ATE_BAND_INFO {
    u32 Mode; // ATE_MODE_*

    // The test frame that the band sends: TX descriptor, 802.11 header and payload.
    u8 *TestBuf;  // ATE_TEST_BUF_LEN bytes. Null: no test runs, or the band has no interface
    u32 FrameLen; // length of the frame in TestBuf without its descriptor. 0: no frame is built
    // WCID in the PacketControlBlock of the test frames; 0 if PktTxTime is 0. For the frames' descriptors, the WCID
    // comes from wcid_of_test_frames().
    u8 FrameWcid;
    NDIS_PACKET *TestPkt;
    u32 PktReady; // 0: TestPkt is outdated, and the next transmission builds it again

    u8 wdev_idx; // index of the interface whose own-MAC, WMM set and TX ring the test frames use
    u16 QueIdx;
    s32 TxAntennaSel; // mask of TX paths; if negative, the low 8 bits are the index of a spatial extension
    u32 RxAntennaSel;
    u8 Channel, Channel2; // centre channels. Channel2 is the centre of the second segment of 80+80 MHz
    u8 ChannelBand;       // 0: 2.4 GHz, else 5 GHz
    u8 ControlChannel, PriSel;
    u32 OutbandFreq;
    u8 BW, PerPktBW; // BW_*. BW: width of the channel. PerPktBW: width of the test frames
    u8 TxMode;       // MODE_*
    u8 Mcs;          // rate index. For CCK, 9 to 11 are the rates with a short preamble
    u8 Nss;          // number of spatial streams; 0 counts as 1
    u8 Stbc, Ldpc, Sgi;
    u8 ETxBf, ITxBf;

    u32 TxLength;
    // TxCount: number of test frames to send. TxedCount: number of frames queued so far. TxDoneCount: number of frames
    // that the chip has returned after sending.
    u32 TxCount, TxedCount, TxDoneCount;
    u8 TxPending; // 1: some test frames are not queued yet, or a multi-packet sequence (MPS_CB) is running
    u32 FreqOffset, IPG, ThermalValue, DutyCycle;

    // Test frames with a given duration. From PktTxTime, the driver computes the other fields of this group.
    u32 PktTxTime; // duration of a test frame in us; 0: test frames have the length TxLength
    u32 PktLength, MsduLength, PktHdrLen, AmpduCount;
    u8 NeedQos, NeedAmsdu, NeedAmpdu;

    u8 FagcRssiPath;
    // 802.11 header of the test frames. A frame begins with the first PktHdrLen bytes of this header if PktTxTime is
    // set, and otherwise with the first HdrLen bytes. The driver then writes the addresses of the test into the frame.
    u8 Header[ATE_HEADER_LEN];
    u16 HdrLen;
    u8 Addr1[ADDR_LEN], Addr2[ADDR_LEN], Addr3[ADDR_LEN];
    // content of the payload. 0: the pattern once, then zeros. 1: the pattern repeated. 2: random bytes
    u32 FixedPayload;
    u8 Payload[ATE_PATTERN_MAX];
    u32 PayloadLen; // length of the pattern in Payload

    MPS_CB Mps;
    u8 ToneRuns;
    // 1: the radio was off before the test. The start of the test has switched it on, and the end switches it off again
    u8 RadioWasOff;
    u64 OwnMacs; // bit n: the test has activated own MAC address n in the firmware; the end of the test deactivates it

    // BFBackoffEn: 1 if channel switches limit the power of beamformed frames. PowerPercentEn and PowerPercent are only
    // stored. The switch for the SKU limits is TestSkuOn (power_limits.h).
    u8 PowerPercentEn, BFBackoffEn;
    u32 PowerPercent;
};

// --- logs -----------------------------------------------------------------------------------------------------------
enum : u32 { // bits of en_log
    ATE_LOG_RXV = 0x2,
    ATE_LOG_RDD = 0x4,
    ATE_LOG_RE_CAL = 0x8,
    ATE_LOG_RXINFO = 0x20,
    ATE_LOG_TXDUMP = 0x40,
    ATE_LOG_TEST = 0x80,
};
enum : u32 { // log types as commands and tools number them. The first three logs have a buffer
    ATE_LOG_TYPE_RXV = 1,
    ATE_LOG_TYPE_RDD = 2,
    ATE_LOG_TYPE_RE_CAL = 3,
    ATE_LOG_TYPE_RXINFO = 5,
    ATE_LOG_TYPE_TXDUMP = 6,
    ATE_LOG_TYPE_TEST = 7,
};
constexpr u32 ATE_LOG_BUFFER_NUM = 3;

struct ATE_RDD_LOG { // one radar pulse
    u32 prefix, count;
    u8 continued; // 1: this pulse and the pulse of the previous entry come from the same firmware event
    le32 raw[2];
};
struct ATE_RECAL_LOG {
    u32 prefix, cal_id, value[2];
};
struct ATE_LOG_ENTRY {
    u32 log_type; // ATE_LOG_*
    u8 un_dumped;
    union {
        le32 rxv[9];
        ATE_RDD_LOG rdd;
        ATE_RECAL_LOG re_cal;
    };
};

struct ATE_LOG_CB {
    SpinLock lock; // taken with BhLock
    u8 overwritable, is_dumping, is_overwritten;
    u32 idx, len;    // index of the next entry to write, and size of the buffer in entries
    u32 dump_pos;    // index at which the next part of a long dump begins
    u8 dump_started; // 1: a dump has printed its first line, but not its last line yet
    ATE_LOG_ENTRY *entry;
};

// --- statistics of received frames ----------------------------------------------------------------------------------
// qa_rx_report.cpp reads most of this struct as an array of 32-bit words, so the fields must keep their order
struct ATE_RX_STATISTIC {
    // [0]: frames received on any band. [1]: frames received on the channels of the second band.
    u32 RxCount[HDEV_BAND_NUM];
    u32 RssiCount;
    u32 FreqOffset;
    u32 RxMacCount;
    u32 Word5[3]; // words 5 to 7: chip counters, which are only stored. Word15 and Word21 stay 0
    u8 Snr[4];
    s8 LastRssi[4], AvgRssi[4], MaxRssi[4], MinRssi[4];
    s16 AvgRssiX8[4];
    u32 Word15[4];
    s32 SNR0, SNR1; // SNR0: SNR of the last RX vector. SNR1 stays 0
    u32 Word21[2];
    s32 Rcpi[4];
    s32 FagcRssiIB[4], FagcRssiWB[4];
    u32 MuCount;
    u32 LastMcs, LastWord9;
    s32 LastFagcRssiIB;
};
static_assert(sizeof(ATE_RX_STATISTIC) == 156);

// --- peers of test frames -------------------------------------------------------------------------------------------
struct ATE_PEER { // receiver of beamformed test frames
    u8 Wcid, BssIdx;
    u8 Addr[ADDR_LEN];
};
constexpr u32 ATE_PEER_NUM = 5; // a peer's WCID is its index in ATE_CTRL::Peer; element 0 is never read

// Peer whose capabilities a private command sets, because no association has negotiated them. Band is always 0. Rca2
// and Rv are only stored.
struct ATE_MANUAL_PEER {
    u8 Addr[ADDR_LEN];
    u8 Band;
    u8 IsAp;
    u8 OwnMacIdx, Wcid;
    u8 PhyMode; // WMODE_*
    u8 BW;      // BW_*
    u8 Nss;
    u16 PfmuId, Aid;
    u8 SpeIdx;
    u8 Rca2, Rv;
    u8 MaxRateMode; // MODE_*
    u32 MaxRateMcs;
    u16 HtCapInfo;
    u32 VhtCapInfo;
    u8 VhtMcsSet[8];
};

struct ATE_BF_REPORT { // the last beamforming report that a command has requested from the firmware
    u8 Awaited;        // BF_REPORT_*: kind of report that ends the wait. 0: no command waits
    u16 Subcarrier;    // BF_REPORT_DATA ends the wait only for this subcarrier
    u8 Arrived, Length;
    u8 Data[28];
    u8 CalArrived, CalStatus; // CalStatus: result of an implicit-beamforming calibration; valid while CalArrived is 1
};

// --- loopback test of the host interface ----------------------------------------------------------------------------
constexpr u32 LOOPBACK_DATA_MAX = 61440;

struct LOOPBACK_SETTING {
    u32 StartLen, StopLen;
    u32 RepeatTimes; // 0: repeats until a stop
    u32 IsDefaultPattern;
    u32 reserved[7]; // settings for other buses than PCIe; they are only logged
};
enum : u32 { LOOPBACK_RUNNING = 0, LOOPBACK_DONE = 1, LOOPBACK_FAILED = 2 };
enum : u32 { LOOPBACK_FAIL_NONE = 0, LOOPBACK_FAIL_NO_RX = 2, LOOPBACK_FAIL_MISMATCH = 3 };
struct LOOPBACK_RESULT {
    u32 Status, FailReason;
    u32 TxPktCount, RxPktCount, TxByteCount, RxByteCount;
    u32 reserved;
};
static_assert(sizeof(LOOPBACK_SETTING) == 44 && sizeof(LOOPBACK_RESULT) == 28);

struct LOOPBACK_DATA {
    u8 TxRaw[LOOPBACK_DATA_MAX], RxRaw[LOOPBACK_DATA_MAX];
    u8 ExpectTx[LOOPBACK_DATA_MAX], ExpectRx[LOOPBACK_DATA_MAX];
};
struct ATE_LOOPBACK {
    // 1: the start of the loopback test doesn't switch from the firmware to the chip's ROM code. No command sets this
    // yet
    u8 DebugMode;
    u8 IsRunning;
    u8 WaitRx; // 1: the test waits for its last packet to come back
    u8 IsDefaultPattern;
    // 1: a loopback test has stopped the firmware, or has tried to stop it. Stays 1 until the card opens again
    u8 FwStopped;
    SpinLock lock;
    LOOPBACK_RESULT Result;
    LOOPBACK_SETTING Setting;
    u32 TxRawLen, RxRawLen, ExpectTxLen, ExpectRxLen;
    LOOPBACK_DATA *Data; // allocated by the first loopback command that needs it, and freed when the card closes
    VSMP_OS_TASK Task;
};

// --- the whole test mode --------------------------------------------------------------------------------------------
constexpr u32 ATE_BK_CR_NUM = 26;
enum : u32 { // how a saved register is accessed. Types 2 to 4 mean the same as type 1
    ATE_BK_TYPE_FREE = 0,
    ATE_BK_TYPE_MAC = 1,
    ATE_BK_TYPE_HIF = 5, // the driver asks the firmware to read or write the saved register
};
struct ATE_BK_CR { // value that a register had before the test
    u32 offset, value;
    u32 type; // ATE_BK_TYPE_*
};

enum : u32 { ATE_TX_DONE_NORMAL = 0, ATE_TX_DONE_LOOPBACK = 1 };

struct ATE_TX_THREAD {
    VSMP_OS_TASK Task;
    u8 ServiceBits; // bit n: the thread has to queue frames of band n
    u32 DequeueCount;
    u32 Index;
};

struct ICAP_STATUS { // status of a spectrum capture, as the firmware reports it
    le32 FuncIndex, FuncLength;
    le32 StartAddr1, StartAddr2, StartAddr3, EndAddr, StopAddr, Wrap;
};
WIRE_SIZE(ICAP_STATUS, 32);

struct ATE_CTRL {
    ATE_BAND_INFO Band[HDEV_BAND_NUM];
    // transmit power of each antenna, in the units of the EEPROM's power table; both bands share these values
    s8 TxPower[4];
    u8 Wcid; // WCID of test frames
    ATE_PEER Peer[ATE_PEER_NUM];
    ATE_TX_THREAD TxThread;
    u32 TxDoneMode; // ATE_TX_DONE_*

    ATE_RX_STATISTIC RxStat;
    u32 en_log; // ATE_LOG_*
    ATE_LOG_CB LogCb[ATE_LOG_BUFFER_NUM];
    ATE_BK_CR BkCr[ATE_BK_CR_NUM];
    u8 ManualFreqSet; // 1: the end of the test restores the frequency registers. No command sets this yet

    // Signalled when the TX thread has started, when a capture status has arrived, and when a requested beamforming
    // report has arrived.
    Completion CmdDone;
    u32 WaitTime; // longest wait for CmdDone, in ticks
    ICAP_STATUS IcapStatus;
    ATE_BF_REPORT BfReport;
    // Recalibration that the firmware is reporting: function, id, and bytes received so far.
    u32 RecalFunction, RecalId, RecalBytes;

    // State of beamforming and MU-MIMO tests. MuEnable and MuUsers are only printed, by the private command "ATESHOW".
    u8 MuEnable, MuUsers;
    u8 TxBfInitMode, BfEverEnabled;

    // Bit masks of the BSSs (by BSS index) and of the stations (by WCID) that the test has added to the firmware's
    // records. The end of the test removes them.
    u64 TestBsses;
    u32 Stations[4];

    u8 TxsEnable; // 1: the chip reports the TX status of each test frame
    // ToolOpened: the factory tool has opened the card. ToolTxStart: the tool has started test frames, and has not
    // stopped them yet. ToolTxRuns: this start has succeeded.
    u8 ToolOpened, ToolTxStart, ToolTxRuns;

    ATE_LOOPBACK Loopback;
};

struct TestMode {
    ATE_CTRL ATECtrl;
    // The fields below keep their values when the card closes. If BfCertification is set, the spatial extension of test
    // frames is 0 while BfCertificationOn is 1, and 24 while BfCertificationOn is 0. TssiGain is only logged.
    u8 BfCertification, BfCertificationOn;
    ATE_MANUAL_PEER ManualPeer;
    u8 TssiGain;
};
