#include "ql_wifi/mac/ple_print.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

namespace {

#define PRINT(...) LOG_PIECE(LOG_CFG, LOG_OFF, __VA_ARGS__)

constexpr u32 PLE = 0x8000, PLE_CHIP_ADDRESS = 0x82060000;
constexpr u32 QUEUES_EMPTY = PLE + 0xB0, NO_STATION_QUEUE = 1 << 24;
constexpr u32 QUEUE_SELECT = PLE + 0x1B0, QUEUE_FIDS = PLE + 0x1B8, QUEUE_COUNT = PLE + 0x1BC;
constexpr u32 STATIONS_DISABLED = PLE + 0x260, STATION_QUEUES_EMPTY = PLE + 0x300, STATIONS_PAUSED = PLE + 0x360;
constexpr u32 FRAME_MEMORY = 0xA0000000, FID_LAST = 0xFFE;
constexpr u32 AC_NUM = 4, WORDS = MAX_LEN_OF_MAC_TABLE / 32;

struct Field {
    u32 mask;
    u32 of(u32 word) const { return field_get(word, mask); }
};
constexpr Field HIGH_PAGE{0x0FFF0000}, LOW_PAGE{0x00000FFF};

// --- configuration and pages ----------------------------------------------------------------------------------------
u32 read_and_print_register(VSMP_ADAPTER *pAd, const char *name, u32 offset)
{
    const u32 value = reg_read(pAd, PLE + offset);
    PRINT("\t%s(0x%08x): 0x%08x\n", name, PLE_CHIP_ADDRESS + offset, value);
    return value;
}

void print_ple_configuration(VSMP_ADAPTER *pAd)
{
    constexpr u16 pages[16] = {512, 1024, 1024, 2048, 1536, 3072, 2048, 4095};
    constexpr const char *released[] = {"NormalTx", "DropTx", "BCN0", "BCN1"};
    PRINT("PLE Configuration Info:\n");
    const u32 buffer = read_and_print_register(pAd, "Packet Buffer Control", 0x14), code = buffer >> 16 & 0xF;
    PRINT("\t\tPage Size=%d(%d bytes per page)\n", buffer >> 31, buffer >> 31 ? 128 : 64);
    PRINT("\t\tPage Offset=%d(in unit of 64KB)\n", buffer >> 20 & 0xF);
    PRINT("\t\tConfigured Total Page=%d(%d pages)\n", code, pages[code]);
    PRINT("\t\tAvailable Total Page=%d pages\n", LOW_PAGE.of(buffer));
    const u32 release = read_and_print_register(pAd, "Release Control", 0x30);
    for (u32 i = 0; i < std::size(released); i++)
        PRINT("\t\t%s Release Pid/Qid=%d/%d\n", released[i], release >> (8 * i + 6) & 3, release >> 8 * i & 0x1F);
    const u32 report = read_and_print_register(pAd, "HIF Report Control", 0x34);
    PRINT("\t\tHostReportQSel/HostReportDisable=%d/%d\n", report & 1, report >> 1 & 1);
}

void print_ple_pages(VSMP_ADAPTER *pAd)
{
    constexpr struct {
        const char *name;
        u32 offset;
    } groups[] = {{"HIF", 0x110}, {"CPU", 0x150}};
    PRINT("PLE Page Flow Control:\n");
    const u32 free = read_and_print_register(pAd, "Free page counter", 0x100);
    PRINT("\t\tThe toal page number of free=0x%03x\n", LOW_PAGE.of(free));
    PRINT("\t\tThe free page numbers of free for all=0x%03x\n", HIGH_PAGE.of(free));
    const u32 list = read_and_print_register(pAd, "Free page head and tail", 0x104);
    PRINT("\t\tThe tail/head page of free page list=0x%03x/0x%03x\n", HIGH_PAGE.of(list), LOW_PAGE.of(list));
    for (const auto &group : groups) {
        const u32 quota = reg_read(pAd, PLE + group.offset), used = reg_read(pAd, PLE + group.offset + 4);
        const u32 address = PLE_CHIP_ADDRESS + group.offset;
        PRINT("\tReserved page counter of %s group(0x%08x): 0x%08x\n", group.name, address, quota);
        PRINT("\t%s group page status(0x%08x): 0x%08x\n", group.name, address + 4, used);
        PRINT("\t\tThe max/min quota pages of %s group=0x%03x/0x%03x\n", group.name, HIGH_PAGE.of(quota),
              LOW_PAGE.of(quota));
        PRINT("\t\tThe used/reserved pages of %s group=0x%03x/0x%03x\n", group.name, HIGH_PAGE.of(used),
              LOW_PAGE.of(used));
    }
}

// --- queues ---------------------------------------------------------------------------------------------------------
struct Queues { // state of the queues when printing begins
    u32 empty, station_empty[AC_NUM][WORDS], disabled[WORDS], paused[WORDS];
    // True: also prints descriptors. Becomes false when the firmware doesn't answer, because each further request would
    // take seconds.
    bool with_descriptors;

    explicit Queues(VSMP_ADAPTER *pAd, bool descriptors) : empty(reg_read(pAd, QUEUES_EMPTY))
    {
        with_descriptors = descriptors;
        for (u32 i = 0; i < AC_NUM * WORDS; i++)
            station_empty[i / WORDS][i % WORDS] = reg_read(pAd, STATION_QUEUES_EMPTY + 4 * i);
        for (u32 i = 0; i < WORDS; i++) {
            disabled[i] = reg_read(pAd, STATIONS_DISABLED + 4 * i);
            paused[i] = reg_read(pAd, STATIONS_PAUSED + 4 * i);
        }
    }
    bool has_station_frames() const { return !(empty & NO_STATION_QUEUE); }
    bool has_queued_frames(u32 ac, u32 wcid) const { return !(station_empty[ac][wcid / 32] >> wcid % 32 & 1); }
    const char *state(u32 wcid) const
    {
        const bool is_disabled = disabled[wcid / 32] >> wcid % 32 & 1, is_paused = paused[wcid / 32] >> wcid % 32 & 1;
        return is_disabled ? "DISABLE" : is_paused ? "PAUSE" : "ENABLE";
    }
};

struct Content {
    u32 tail, head, count;
};
Content read_ple_queue(VSMP_ADAPTER *pAd, u32 queue)
{
    reg_write(pAd, QUEUE_SELECT, 0x80000000 | queue);
    const u32 fids = reg_read(pAd, QUEUE_FIDS), count = reg_read(pAd, QUEUE_COUNT);
    return {HIGH_PAGE.of(fids), LOW_PAGE.of(fids), LOW_PAGE.of(count)};
}

void print_first_queued_frame(VSMP_ADAPTER *pAd, Queues &queues, const Content &content)
{
    if (queues.with_descriptors && content.count)
        queues.with_descriptors = ShowTXDInfo(pAd, content.head);
}

void print_station_queue_words(const Queues &queues)
{
    for (u32 i = 0; i < AC_NUM * WORDS; i++)
        PRINT("\tAC%d_QUEUE_EMPTY%d(0x%08x): 0x%08x\n", i / WORDS, i % WORDS, PLE_CHIP_ADDRESS + 0x300 + 4 * i,
              queues.station_empty[i / WORDS][i % WORDS]);
    for (u32 ac = 0; ac < AC_NUM; ac++) {
        PRINT("\n\tNonempty AC%d Q of STA#: ", ac);
        for (u32 wcid = 0; wcid < MAX_LEN_OF_MAC_TABLE; wcid++)
            if (queues.has_queued_frames(ac, wcid))
                PRINT("%d ", wcid);
    }
    PRINT("\n");
}

void print_global_queues(VSMP_ADAPTER *pAd, Queues &queues)
{
    constexpr struct {
        const char *name;
        u8 number;
        u32 port;
    } named[] = {
        {"CPU Q0", 0, 0x4000},     {"CPU Q1", 1, 0x4000},  {"CPU Q2", 2, 0x4000},  {"CPU Q3", 3, 0x4000},
        {"ALTX Q\t0", 16, 0x8000}, {"BMC Q0", 17, 0x8000}, {"BCN Q0", 18, 0x8000}, {"PSMP Q0", 19, 0x8000},
        {"ALTX Q1", 20, 0x8000},   {"BMC Q1", 21, 0x8000}, {"BCN Q1", 22, 0x8000}, {"PSMP Q1", 23, 0x8000},
        {"RLS Q", 30, 0xC000},
    };
    for (const auto &queue : named) {
        if (queues.empty >> queue.number & 1)
            continue;
        const Content content = read_ple_queue(pAd, u32(queue.number) << 8 | queue.port);
        PRINT("\t%s: tail/head fid = 0x%03x/0x%03x, pkt cnt = %x\n", queue.name, content.tail, content.head,
              content.count);
        print_first_queued_frame(pAd, queues, content);
    }
}

void print_station_queues(VSMP_ADAPTER *pAd, Queues &queues)
{
    for (u32 i = 0; i < AC_NUM * MAX_LEN_OF_MAC_TABLE; i++) {
        const u32 ac = i / MAX_LEN_OF_MAC_TABLE, wcid = i % MAX_LEN_OF_MAC_TABLE;
        if (!queues.has_queued_frames(ac, wcid))
            continue;
        const Content content = read_ple_queue(pAd, 0x8000 | ac << 8 | wcid);
        const WDEV *wdev = WdevSearchByWcid(pAd, u8(wcid));
        PRINT("\tSTA%d AC%d: tail/head fid = 0x%03x/0x%03x, pkt cnt = %x", wcid, ac, content.tail, content.head,
              content.count);
        PRINT(" ctrl = %s (wmmidx=%d)\n", queues.state(wcid), wdev ? HcGetWmmIdx(pAd, wdev) : 0);
        print_first_queued_frame(pAd, queues, content);
    }
}

// --- memory ---------------------------------------------------------------------------------------------------------
bool show_TXD_proc(VSMP_ADAPTER *pAd, char *fid)
{
    return fid && *fid ? ShowTXDInfo(pAd, u32(os_str_tol(fid, nullptr, 16))) : false;
}

bool show_mem_proc(VSMP_ADAPTER *pAd, char *text)
{
    u8 data[MEM_DUMP_SIZE] = {};
    if (!text || !*text)
        return false;
    const u32 address = u32(os_str_tol(text, nullptr, 16));
    if (QlCmdMemDump(pAd, address, data) != STATUS_OK)
        return false;
    for (u32 i = 0; i < sizeof data; i += 4)
        LOG(LOG_FW, LOG_OFF, "addr 0x%08x: 0x%02x%02x%02x%02x\n", address + i, data[i + 3], data[i + 2], data[i + 1],
            data[i]);
    return true;
}

} // namespace

bool ShowPLEInfo(VSMP_ADAPTER *pAd, char *with_descriptors)
{
    Queues queues(pAd, with_descriptors && os_str_tol(with_descriptors, nullptr, 16) != 0);
    print_ple_configuration(pAd);
    print_ple_pages(pAd);
    if (queues.has_station_frames())
        print_station_queue_words(queues);
    PRINT("Nonempty Q info:\n");
    print_global_queues(pAd, queues);
    if (queues.has_station_frames())
        print_station_queues(pAd, queues);
    return true;
}

bool ShowTXDInfo(VSMP_ADAPTER *pAd, u32 fid)
{
    u8 data[MEM_DUMP_SIZE] = {};
    if (fid > FID_LAST || QlCmdMemDump(pAd, FRAME_MEMORY | fid << 16, data) != STATUS_OK)
        return false;
    for (u32 i = 0; i < sizeof data; i += 4)
        LOG(LOG_FW, LOG_OFF, "DW%02d: 0x%02x%02x%02x%02x\n", i / 4, data[i + 3], data[i + 2], data[i + 1], data[i]);
    TMAC_TXD txd;
    os_move_mem(&txd, data, sizeof txd);
    dump_tmac_info(pAd, &txd);
    return true;
}

static constexpr PRIV_CMD_ENTRY kShow[] = {
    {"pleinfo", ShowPLEInfo, CMD_FOR_ANY, CMD_NEEDS_ADMIN}, // "pleinfo=1" prints the first bytes of queued frames
    {"txdinfo", show_TXD_proc, CMD_FOR_ANY, CMD_NEEDS_ADMIN},
    {"dumpmem", show_mem_proc, CMD_FOR_ANY, CMD_NEEDS_ADMIN},
};
const COMMAND_FILE ple_cmds{.show = kShow};
