// The factory test of a card: its settings and its results.
#pragma once

#include "ql_wifi/records/frame.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/task.h"

// True: the card is in its factory test, and normal traffic rests. The data path asks this for each frame.
inline bool ate_running(const AdapterFrame *pAd)
{
    return __atomic_load_n(&pAd->Flags, __ATOMIC_RELAXED) & fVSMP_ADAPTER_TEST_MODE;
}

enum : u32 { // Mode of a band
    ATE_MODE_BIT_START = 0x1,
    ATE_MODE_BIT_TXFRAME = 0x2, // frames are sent
    ATE_MODE_BIT_RXFRAME = 0x4,
    ATE_MODE_BIT_TXCONT = 0x8,
    ATE_MODE_BIT_TXCARR = 0x10,
    ATE_MODE_BIT_TXCARS = 0x20,
    ATE_MODE_BIT_MPS = 0x40, // a sequence runs
    ATE_MODE_BIT_RFTEST_SUB = 0x80,
    ATE_MODE_BIT_STOP = 0x100, // alone: no test runs, and the card is an access point
    ATE_MODE_BIT_RFTEST = 0x200,
    ATE_MODE_BIT_IBF_PENDING = 0x400, // of band 0: the result of an implicit calibration is awaited
    ATE_MODE_BIT_RFTEST3 = 0x800,

    // Bits that a new start keeps. Without them the stop would leave the firmware in its RF test.
    ATE_MODE_RFTEST = ATE_MODE_BIT_RFTEST_SUB | ATE_MODE_BIT_RFTEST | ATE_MODE_BIT_RFTEST3,
};

// --- a sequence of frames, each item with settings of its own ------------------------------------------------------
constexpr u32 ATE_MAX_MPS_ITEMS = 1024;

enum : u32 { // what a list of values sets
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
    u32 phy; // PHY mode in bits 24 to 27, TX path in 8 to 23, rate in 0 to 7
    u32 pkt_len, pkt_cnt, pwr, nss, pkt_bw;
};

struct MPS_CB {
    SpinLock lock; // bottom halves
    u32 mps_cnt;
    u8 running;               // an item is on its way
    u32 ref_idx;              // the item to load next, from 1 on
    MPS_SETTING *mps_setting; // the items from 1 on; 0 tells with 1 which values were set. Null: no sequence
};

// --- a band ---------------------------------------------------------------------------------------------------------
constexpr u32 ATE_TEST_BUF_LEN = 13311;
constexpr u32 ATE_PATTERN_MAX = 128;
constexpr u32 ATE_HEADER_LEN = 32;
constexpr u32 ATE_TX_ENDLESS = 0x8FFFFFFF; // frames; some commands take 0 for this

struct ATE_BAND_INFO {
    u32 Mode; // ATE_MODE_*

    // The frame as it is sent: descriptor, header and payload.
    u8 *TestBuf;  // ATE_TEST_BUF_LEN bytes; null: no interface runs here
    u32 FrameLen; // without the descriptor, as it was built; 0: there is none
    u8 FrameWcid; // the station entry that has the frame's rate. 0: the rate is in the descriptor
    NDIS_PACKET *TestPkt;
    u32 PktReady; // 0: the next transmission builds the packet again

    u8 wdev_idx; // the interface whose address, WMM set and ring test frames use
    u16 QueIdx;
    s32 TxAntennaSel; // paths, or in the low 31 bits of a negative value a spatial extension
    u32 RxAntennaSel;
    u8 Channel, Channel2; // the centre, and that of the second segment of 80+80 MHz
    u8 ChannelBand;       // 0: 2.4 GHz
    u8 ControlChannel, PriSel;
    u32 OutbandFreq;
    u8 BW, PerPktBW; // BW_*: of the channel, and of the frames
    u8 TxMode;       // MODE_*
    u8 Mcs;          // CCK's short preamble: 9 to 11
    u8 Nss;          // 0 counts as 1
    u8 Stbc, Ldpc, Sgi;
    u8 ETxBf, ITxBf;

    u32 TxLength;
    u32 TxCount, TxedCount, TxDoneCount; // to send, handed over, and gone
    u8 TxPending;                        // 1: frames of the last start are still to be handed over, or a sequence runs
    u32 FreqOffset, IPG, ThermalValue, DutyCycle;

    // Frames that last a given time: the length follows.
    u32 PktTxTime; // us; 0: TxLength holds
    u32 PktLength, MsduLength, PktHdrLen, AmpduCount;
    u8 NeedQos, NeedAmsdu, NeedAmpdu;

    u8 FagcRssiPath;
    u8 Header[ATE_HEADER_LEN]; // the first HdrLen bytes go in front of each frame
    u16 HdrLen;
    u8 Addr1[ADDR_LEN], Addr2[ADDR_LEN], Addr3[ADDR_LEN];
    u32 FixedPayload; // 0: the pattern once, then zeros, 1: again and again, 2: random bytes
    u8 Payload[ATE_PATTERN_MAX];
    u32 PayloadLen; // of the pattern

    MPS_CB Mps;
    u8 ToneRuns;
    u8 RadioWasOff; // the test switched it on, and its end switches it off
    u64 OwnMacs;    // a bit for each that a test opened here
    // A bit for each function of the firmware that the test changed. Functions of the whole card are noted in band 0.
    u16 ChangedFunctions;

    u8 PowerPercentEn, BFBackoffEn; // 1: the test applies them. TestSkuOn (power_limits.h) belongs to these
    u32 PowerPercent;
};

// --- logs -----------------------------------------------------------------------------------------------------------
enum : u32 { // en_log
    ATE_LOG_RXV = 0x2,
    ATE_LOG_RDD = 0x4,
    ATE_LOG_RE_CAL = 0x8,
    ATE_LOG_RXINFO = 0x20,
    ATE_LOG_TXDUMP = 0x40,
    ATE_LOG_TEST = 0x80,
};
enum : u32 { // log numbers of commands and tools. The first three logs have a buffer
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
    u8 continued; // an earlier entry began the record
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
    SpinLock lock; // bottom halves
    u8 overwritable, is_dumping, is_overwritten;
    u32 idx, len;    // where the next one goes, and how many fit
    u32 dump_pos;    // where a dump in pieces goes on
    u8 dump_started; // 1: a dump in pieces has begun and not ended
    ATE_LOG_ENTRY *entry;
};

// --- reception ------------------------------------------------------------------------------------------------------
struct ATE_RX_STATISTIC { // tools read most of it by number
    // [0]: frames received on any band. [1]: frames received on the channels of the second band.
    u32 RxCount[HDEV_BAND_NUM];
    u32 RssiCount;
    u32 FreqOffset;
    u32 RxMacCount;
    u32 Word5[3]; // the tool's own, as are the others with a number
    u8 Snr[4];
    s8 LastRssi[4], AvgRssi[4], MaxRssi[4], MinRssi[4];
    s16 AvgRssiX8[4];
    u32 Word15[4];
    s32 SNR0, SNR1; // of the last vector; the tool's
    u32 Word21[2];
    s32 Rcpi[4];
    s32 FagcRssiIB[4], FagcRssiWB[4];
    u32 MuCount;
    u32 LastMcs, LastWord9;
    s32 LastFagcRssiIB;
};
static_assert(sizeof(ATE_RX_STATISTIC) == 156);

// --- peers, and what tests opened -----------------------------------------------------------------------------------
struct ATE_PEER { // of beamformed frames
    u8 Wcid, BssIdx;
    u8 Addr[ADDR_LEN];
};
constexpr u32 ATE_PEER_NUM = 5; // by WCID; 0 is not used

struct ATE_MANUAL_PEER { // described by hand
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

struct ATE_BF_REPORT { // the last one that was waited for
    u8 Awaited;        // the kind that ends the wait; 0: none
    u16 Subcarrier;    // of a profile's data: the subcarrier that ends the wait
    u8 Arrived, Length;
    u8 Data[28];
    u8 CalArrived, CalStatus; // of an implicit calibration
};

// --- the loop-back of the host interface ----------------------------------------------------------------------------
constexpr u32 LOOPBACK_DATA_MAX = 61440;

struct LOOPBACK_SETTING {
    u32 StartLen, StopLen;
    u32 RepeatTimes; // 0: without end
    u32 IsDefaultPattern;
    u32 reserved[7]; // for other buses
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
    u8 DebugMode; // 1: a run leaves the firmware as it is, instead of switching to the ROM code
    u8 IsRunning;
    u8 WaitRx; // a packet is out
    u8 IsDefaultPattern;
    u8 FwStopped; // 1: a run has stopped the firmware. Its ROM code answers until the next open
    SpinLock lock;
    LOOPBACK_RESULT Result;
    LOOPBACK_SETTING Setting;
    u32 TxRawLen, RxRawLen, ExpectTxLen, ExpectRxLen;
    LOOPBACK_DATA *Data; // from its first command to the card's close
    VSMP_OS_TASK Task;
};

// --- all of it ------------------------------------------------------------------------------------------------------
constexpr u32 ATE_BK_CR_NUM = 26;
enum : u32 { // 2 to 4 are as 1
    ATE_BK_TYPE_FREE = 0,
    ATE_BK_TYPE_MAC = 1,
    ATE_BK_TYPE_HIF = 5, // read and written by the firmware
};
struct ATE_BK_CR { // a register's value from before the test
    u32 offset, value;
    u32 type; // ATE_BK_TYPE_*
};

enum : u32 { ATE_TX_DONE_NORMAL = 0, ATE_TX_DONE_LOOPBACK = 1 };

struct ATE_TX_THREAD {
    VSMP_OS_TASK Task;
    u8 ServiceBits; // a bit for each band that has work
    u32 DequeueCount;
    u32 Index;
};

struct ICAP_STATUS { // as the firmware reports it
    le32 FuncIndex, FuncLength;
    le32 StartAddr1, StartAddr2, StartAddr3, EndAddr, StopAddr, Wrap;
};
WIRE_SIZE(ICAP_STATUS, 32);

struct ATE_CTRL {
    ATE_BAND_INFO Band[HDEV_BAND_NUM];
    s8 TxPower[4]; // by antenna, for both bands
    u8 Wcid;       // of test frames
    ATE_PEER Peer[ATE_PEER_NUM];
    ATE_TX_THREAD TxThread;
    u32 TxDoneMode; // ATE_TX_DONE_*

    ATE_RX_STATISTIC RxStat;
    u32 en_log; // ATE_LOG_*
    ATE_LOG_CB LogCb[ATE_LOG_BUFFER_NUM];
    ATE_BK_CR BkCr[ATE_BK_CR_NUM];
    u32 BkFreqOffset;
    u8 ManualFreqSet; // the frequency registers hold what a test wrote

    // Signalled when the thread has started, or a capture or report has come.
    Completion CmdDone;
    u32 WaitTime; // ticks
    ICAP_STATUS IcapStatus;
    ATE_BF_REPORT BfReport;
    u32 RecalFunction, RecalId, RecalBytes; // the record that is being reported

    // Beamforming.
    u8 MuEnable, MuUsers;
    u8 TxBfInitMode, BfEverEnabled;

    // Opened by tests, a bit each: the stop takes them down.
    u64 TestBsses;
    u32 Stations[4];

    // The factory tool's.
    u8 TxsEnable; // test frames ask for their TX status
    u8 ToolOpened, ToolTxStart, ToolTxRuns;

    ATE_LOOPBACK Loopback;
};

struct TestMode {
    ATE_CTRL ATECtrl;
    // Values that stay when the card closes.
    u8 BfCertification, BfCertificationOn; // test frames take the spatial extension of a certification run
    ATE_MANUAL_PEER ManualPeer;
    u8 TssiGain;
};
