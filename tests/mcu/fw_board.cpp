#include "tests/mcu/fw_board.h"

#include "ql_wifi/chip/ql5290.h"
#include "ql_wifi/hw_ctrl/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/hdev.h"
#include "ql_wifi/hw_ctrl/registers.h"
#include "ql_wifi/mcu/fw_download.h"
#include "ql_wifi/mcu/fw_hif.h"
#include "ql_wifi/os/linux/memory.h"

static kern::PciDev *bound;

static int probe(kern::PciDev *dev, const kern::PciDeviceId *)
{
    bound = dev;
    kern::pci_enable_device(dev);
    kern::pci_request_regions(dev, "channel");
    kern::pci_set_master(dev);
    return 0;
}
static void remove(kern::PciDev *dev)
{
    kern::pci_release_regions(dev);
    kern::pci_disable_device(dev);
}
static constexpr kern::PciDeviceId ids[] = {{0x514C, 0x5290, kern::PCI_ANY_ID, kern::PCI_ANY_ID}, {}};
static constexpr kern::PciDriver driver = {.name = "channel", .ids = ids, .probe = probe, .remove = remove};

u8 *FwBoard::coherent(u32 size, u32 *bus)
{
    void *memory = kern::dma_alloc_coherent(pci, size, bus);
    blocks.push_back({size, static_cast<u8 *>(memory), *bus});
    return static_cast<u8 *>(memory);
}

FwBoard::FwBoard(kern::Options options) : kernel(std::move(options))
{
    kernel.plug(chip);
    kern::pci_register_driver(&driver, "channel");
    pci = bound;
    pAd = static_cast<VSMP_ADAPTER *>(VsmpOsVmalloc(sizeof(VSMP_ADAPTER)));
    os_zero_mem(pAd, sizeof(VSMP_ADAPTER));
    pAd->OS_Handle = os_alloc_zeroed<OS_HANDLE>(pAd);
    pAd->OS_Handle->pci_dev = pci;
    pAd->OS_Handle->pDev = &pci->dev;
    pAd->PciHif.CSRBaseAddress = kern::ioremap(pci->bar_start, pci->bar_end - pci->bar_start + 1);
    pAd->infType = INF_TYPE_PCIE;
    pAd->ChipID = CHIP_ID_QL5290;
    pAd->MACVersion = CHIP_REV_E3;
    ql5290_init(pAd);
    ChipOpsMCUHook(pAd, pAd->chipCap.mcu_kind_flags);
    HcCfgInit(pAd);

    const auto ring = [this](auto &ring, u32 base, u32 count) {
        u32 bus;
        auto *slots = reinterpret_cast<PCI_DMA_DESC *>(coherent(count * sizeof(PCI_DMA_DESC), &bus));
        for (u32 i = 0; i < count; i++) {
            ring.Cell[i].AllocVa = &slots[i];
            slots[i].word1 = DESC_DMADONE;
        }
        ring.RegBase = base, ring.RegCount = base + 4, ring.RegCpuIdx = base + 8, ring.RegDmaIdx = base + 12;
        reg_write(pAd, ring.RegBase, bus);
        reg_write(pAd, ring.RegCount, count);
    };
    ring(pAd->CtrlRing, 0x4320, CTRL_RING_SIZE);
    ring(pAd->FwDwloRing, 0x4330, CTRL_RING_SIZE);
    RX_RING &rx = pAd->RxRing[1];
    ring(rx, 0x4410, RX_RING_SIZE);
    for (RING_CELL &cell : rx.Cell) {
        cell.DmaBuf.AllocVa = coherent(RX_RING1_BUFFER_SIZE, &cell.AllocVa->SDPtr0);
        cell.AllocVa->word1 = RX_RING1_BUFFER_SIZE << 16;
    }
    reg_write(pAd, rx.RegCpuIdx, RX_RING_SIZE - 1);

    kern::tasklet_init(bottom_half, serve, uptr(this));
    kern::request_irq(pci->irq, interrupt, true, "channel", this);
    vsmp_irq_init(pAd);
    pAd->chipOps.MCUCtrlInit(pAd);
    pAd->chipOps.FwInit(pAd);
}

FwBoard::~FwBoard()
{
    MCUSysExit(pAd);
    kern::free_irq(pci->irq, this);
    kern::tasklet_kill(bottom_half);
    kernel.run(1000); // whoever waited wakes and goes
    for (CTRL_RING *ring : {&pAd->CtrlRing, &pAd->FwDwloRing})
        for (; ring->TxSwFreeIdx != ring->TxCpuIdx; ring->TxSwFreeIdx = (ring->TxSwFreeIdx + 1) % CTRL_RING_SIZE) {
            const RING_CELL &cell = ring->Cell[ring->TxSwFreeIdx];
            kern::dma_unmap(pci, cell.PacketPa, cell.PacketLen, kern::Dma::ToDevice);
            kern::packet_free(static_cast<NDIS_PACKET *>(cell.pNdisPacket));
        }
    for (const DMA_BLOCK &block : blocks)
        kern::dma_free_coherent(pci, block.AllocSize, block.AllocVa, block.AllocPa);
    HcCfgExit(pAd);
    kern::iounmap(pAd->PciHif.CSRBaseAddress);
    os_free_mem(pAd->OS_Handle);
    VsmpOsVfree(pAd);
    kern::pci_unregister_driver(&driver);
}

int FwBoard::interrupt(int, void *self)
{
    auto *board = static_cast<FwBoard *>(self);
    reg_write(board->pAd, REG_INT_SOURCE, reg_read(board->pAd, REG_INT_SOURCE));
    kern::tasklet_schedule(board->bottom_half);
    return 1;
}

void FwBoard::serve(uptr self)
{
    auto *board = reinterpret_cast<FwBoard *>(self);
    board->reclaim(board->pAd->CtrlRing);
    board->reclaim(board->pAd->FwDwloRing);
    board->receive();
}

void FwBoard::reclaim(CTRL_RING &ring)
{
    ring.TxDmaIdx = reg_read(pAd, ring.RegDmaIdx);
    for (; ring.TxSwFreeIdx != ring.TxDmaIdx; ring.TxSwFreeIdx = (ring.TxSwFreeIdx + 1) % CTRL_RING_SIZE) {
        const RING_CELL &cell = ring.Cell[ring.TxSwFreeIdx];
        kern::dma_unmap(pci, cell.AllocVa->SDPtr0, desc_len0(cell.AllocVa->word1), kern::Dma::ToDevice);
        kern::packet_free(static_cast<NDIS_PACKET *>(cell.pNdisPacket));
    }
}

// After a reset of the rings the first buffers go unread, as in the driver.
void FwBoard::receive()
{
    RX_RING &ring = pAd->RxRing[1];
    for (RING_CELL *cell; (cell = &ring.Cell[ring.RxSwReadIdx])->AllocVa->word1 & DESC_DMADONE;) {
        const u32 length = desc_len0(cell->AllocVa->word1);
        NDIS_PACKET *pkt = kern::packet_alloc(length);
        if (pkt)
            os_move_mem(kern::packet_put(pkt, length), cell->DmaBuf.AllocVa, length);
        cell->AllocVa->word1 = RX_RING1_BUFFER_SIZE << 16;
        reg_write(pAd, ring.RegCpuIdx, ring.RxSwReadIdx);
        ring.RxSwReadIdx = (ring.RxSwReadIdx + 1) % RX_RING_SIZE;

        if (pkt && !pAd->bPdmaReset)
            pAd->chipOps.RxEventHandler(pAd, pkt->data + 16, pkt);
        else if (++pAd->RxDropCount == 11)
            pAd->bPdmaReset = 0;
        if (pkt)
            kern::packet_free(pkt);
    }
}

int FwBoard::download()
{
    pAd->chipOps.FwPrepare(pAd);
    const int status = NICLoadRomPatch(pAd);
    return status ? status : NICLoadFirmware(pAd);
}

void FwBoard::open()
{
    if (download())
        kern::fault("the firmware does not start");
    kernel.log.clear();
}

FwBoard::Read FwBoard::read(u16 wait_ms)
{
    const FwOp op{
        .ext = EXT_CMD_ID_GET_THERMAL_SENSOR, .flags = 0x07, .expect = 8, .rsp = copy_reply<0, 4>, .wait_ms = wait_ms};
    Read read;
    read.status = send_cmd(pAd, "read", op, le32(0), &read.value);
    return read;
}

void FwBoard::readInThread(Read &read)
{
    struct Call {
        FwBoard *board;
        Read *read;
    };
    const auto body = [](void *argument) {
        const std::unique_ptr<Call> call(static_cast<Call *>(argument));
        *call->read = call->board->read();
        return 0;
    };
    kern::thread_run(body, new Call{this, &read}, "reader");
}
