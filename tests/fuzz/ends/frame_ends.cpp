// Finds reads beyond the end of a received frame. The memory behind a frame contains bytes of older frames, so
// AddressSanitizer alone would not notice such a read. While the driver handles a frame, the memory behind the frame is
// therefore poisoned, both in the packet and in the queue of management messages. The linker redirects calls of the
// driver's handlers to the wrappers in this file ("--wrap" in CMakeLists.txt).
#include "ql_wifi/records/adapter.h"

#include <sanitizer/asan_interface.h>

namespace {

struct Closed {
    Closed(const u8 *its_begin, const u8 *its_end) : begin(its_begin), size(std::size_t(its_end - its_begin))
    {
        __asan_poison_memory_region(begin, size);
    }
    ~Closed() { __asan_unpoison_memory_region(begin, size); }
    const u8 *begin;
    std::size_t size;
};

} // namespace

#define PERFORM "_Z25StateMachinePerformActionP12VSMP_ADAPTERPK13STATE_MACHINEP15MLME_QUEUE_ELEMj"
void real_perform_action(VSMP_ADAPTER *, const STATE_MACHINE *, MLME_QUEUE_ELEM *, u32) asm("__real_" PERFORM);
void wrapped_perform_action(VSMP_ADAPTER *, const STATE_MACHINE *, MLME_QUEUE_ELEM *, u32) asm("__wrap_" PERFORM);
void wrapped_perform_action(VSMP_ADAPTER *pAd, const STATE_MACHINE *machine, MLME_QUEUE_ELEM *elem, u32 state)
{
    const Closed behind(elem->Msg + elem->MsgLen, std::end(elem->Msg));
    real_perform_action(pAd, machine, elem, state);
}

#define TAKES_FRAMES(name, symbol)                                                                                     \
    void real_##name(VSMP_ADAPTER *, RX_BLK *) asm("__real_" symbol);                                                  \
    void wrapped_##name(VSMP_ADAPTER *, RX_BLK *) asm("__wrap_" symbol);                                               \
    void wrapped_##name(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)                                                             \
    {                                                                                                                  \
        const Closed behind(pRxBlk->pRxPacket->data + pRxBlk->pRxPacket->len, pRxBlk->pRxPacket->end);                 \
        real_##name(pAd, pRxBlk);                                                                                      \
    }
TAKES_FRAMES(mgmt, "_Z15dev_rx_mgmt_frmP12VSMP_ADAPTERP6RX_BLK")
TAKES_FRAMES(ctrl, "_Z15dev_rx_ctrl_frmP12VSMP_ADAPTERP6RX_BLK")
TAKES_FRAMES(data, "_Z15dev_rx_data_frmP12VSMP_ADAPTERP6RX_BLK")
TAKES_FRAMES(translated, "_Z21dev_rx_802_3_data_frmP12VSMP_ADAPTERP6RX_BLK")
