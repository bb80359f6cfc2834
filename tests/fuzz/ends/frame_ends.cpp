// Behind a received frame lie the bytes of older ones, in its packet and in the queue of management messages. While a
// frame is looked at they are closed, so that whoever reads past its end is found. The linker leads each call of the two
// functions here first ("--wrap" in CMakeLists.txt).
#include "ql_wifi/records/adapter.h"

#include <sanitizer/asan_interface.h>

#define PERFORM "_Z25StateMachinePerformActionP12VSMP_ADAPTERPK13STATE_MACHINEP15MLME_QUEUE_ELEMj"
#define PROCESS "_Z17rx_packet_processP12VSMP_ADAPTERPN4kern6PacketEP6RX_BLK"

void real_perform(VSMP_ADAPTER *, const STATE_MACHINE *, MLME_QUEUE_ELEM *, u32) asm("__real_" PERFORM);
void wrapped_perform(VSMP_ADAPTER *, const STATE_MACHINE *, MLME_QUEUE_ELEM *, u32) asm("__wrap_" PERFORM);
int real_process(VSMP_ADAPTER *, NDIS_PACKET *, RX_BLK *) asm("__real_" PROCESS);
int wrapped_process(VSMP_ADAPTER *, NDIS_PACKET *, RX_BLK *) asm("__wrap_" PROCESS);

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

void wrapped_perform(VSMP_ADAPTER *pAd, const STATE_MACHINE *machine, MLME_QUEUE_ELEM *elem, u32 state)
{
    const Closed behind(elem->Msg + elem->MsgLen, std::end(elem->Msg));
    real_perform(pAd, machine, elem, state);
}

int wrapped_process(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, RX_BLK *pRxBlk)
{
    const Closed behind(pkt->data + pkt->len, pkt->end);
    return real_process(pAd, pkt, pRxBlk);
}
