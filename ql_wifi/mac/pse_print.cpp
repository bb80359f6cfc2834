#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/log.h"

namespace {

#define PRINT(...) LOG(LOG_HIF, LOG_OFF, __VA_ARGS__)

constexpr u32 PSE = 0x82068000; // address on the chip's internal bus
constexpr u32 PBUF_CTRL = PSE + 0x14, QUEUE_EMPTY = PSE + 0xB0;
constexpr u32 FREE_PAGES = PSE + 0x100, FREE_PAGE_LIST = PSE + 0x104;
constexpr u32 QUEUE_SELECT = PSE + 0x1B0, QUEUE_FIDS = PSE + 0x1B4, QUEUE_COUNT = PSE + 0x1B8;
constexpr u32 REG_NEXT_FID = 0xC028, FID_NONE = 0xFFF;

struct Group {
    const char *name;
    u32 offset; // register with the quota; the next register contains the pages in use
};
constexpr Group kGroups[] = {
    {"HIF0", 0x110},  {"HIF1", 0x118},  {"CPU", 0x150}, {"LMAC0", 0x170},
    {"LMAC1", 0x178}, {"LMAC2", 0x180}, {"PLE", 0x190},
};

struct Queue {
    const char *name;
    u8 bit; // number of the queue's bit in QUEUE_EMPTY
    u32 select;
};
constexpr Queue kQueues[] = {
    {"CPU Q0", 0, 0x4000}, {"CPU Q1", 1, 0x4100}, {"CPU Q2", 2, 0x4200},  {"CPU Q3", 3, 0x4300},
    {"HIF Q0", 8, 0x0000}, {"HIF Q1", 9, 0x0100}, {"LMAC Q", 16, 0x8000}, {"RLS Q", 31, 0xDF00},
};

void print_pse_flow_control(VSMP_ADAPTER *pAd)
{
    const u32 pages = chip_read(pAd, FREE_PAGES), list = chip_read(pAd, FREE_PAGE_LIST);
    PRINT("PSE Page Flow Control:\n");
    PRINT("\tFree page counter(0x82068100): 0x%08x\n", pages);
    PRINT("\t\tThe toal page number of free=0x%03x\n", pages & 0xFFF);
    PRINT("\t\tThe free page numbers of free for all=0x%03x\n", pages >> 16 & 0xFFF);
    PRINT("\tFree page head and tail(0x82068104): 0x%08x\n", list);
    PRINT("\t\tThe tail/head page of free page list=0x%03x/0x%03x\n", list >> 16 & 0xFFF, list & 0xFFF);
    for (const Group &group : kGroups) {
        const u32 at = PSE + group.offset, quota = chip_read(pAd, at), used = chip_read(pAd, at + 4);
        PRINT("\tReserved page counter of %s group(0x%08x): 0x%08x\n", group.name, at, quota);
        PRINT("\t%s group page status(0x%08x): 0x%08x\n", group.name, at + 4, used);
        PRINT("\t\tThe max/min quota pages of %s group=0x%03x/0x%03x\n", group.name, quota >> 16 & 0xFFF,
              quota & 0xFFF);
        PRINT("\t\tThe used/reserved pages of %s group=0x%03x/0x%03x\n", group.name, used >> 16 & 0xFFF, used & 0xFFF);
    }
}

void print_pse_queues(VSMP_ADAPTER *pAd)
{
    const u32 empty = chip_read(pAd, QUEUE_EMPTY);
    PRINT("PSE Queue Empty Status:\n");
    PRINT("\tQUEUE_EMPTY(0x820680b0): 0x%08x\n", empty);
    for (const Queue &queue : kQueues)
        PRINT("\t\t%s empty=%d\n", queue.name, empty >> queue.bit & 1);

    PRINT("Nonempty Q info:\n");
    for (const Queue &queue : kQueues) {
        if (empty >> queue.bit & 1)
            continue;
        chip_write(pAd, QUEUE_SELECT, 0x80000000 | queue.select);
        const u32 fids = chip_read(pAd, QUEUE_FIDS), count = chip_read(pAd, QUEUE_COUNT) & 0xFFF;
        PRINT("\t%s: tail/head fid = 0x%03x/0x%03x, pkt cnt = %x\n", queue.name, fids >> 16 & 0xFFF, fids & 0xFFF,
              count);
    }
}

} // namespace

void dump_dmac_pse_info(VSMP_ADAPTER *pAd)
{
    const u32 ctrl = chip_read(pAd, PBUF_CTRL);
    PRINT("PSE Configuration Info:\n");
    PRINT("\tPacket Buffer Control(0x82068014): 0x%08x\n", ctrl);
    PRINT("\t\tPage Size=%d(%d bytes per page)\n", ctrl >> 31, ctrl >> 31 ? 128 : 64);
    PRINT("\t\tPage Offset=%d(in unit of 64KB)\n", ctrl >> 20 & 0xF);
    PRINT("\t\tConfigured Total Page=%d\n", ctrl >> 16 & 0xF);
    PRINT("\t\tAvailable Total Page=%d pages\n", ctrl & 0xFFF);
    print_pse_flow_control(pAd);
    print_pse_queues(pAd);
}

void dump_dmac_pse_data(VSMP_ADAPTER *pAd, u32 fid, u32 num)
{
    for (u32 frame = 0; frame < num && fid < FID_NONE; frame++) {
        TMAC_TXD txd;
        for (u32 i = 0; i < std::size(txd.word); i++)
            txd.word[i] = reg_read(pAd, 0x40000 + fid * 128 + 4 * i);
        PRINT("FID:0x%x\n", fid);
        dump_tmac_info(pAd, &txd);
        reg_update(pAd, REG_NEXT_FID, FID_NONE << 16, fid << 16);
        fid = reg_read(pAd, REG_NEXT_FID) & FID_NONE;
    }
}
