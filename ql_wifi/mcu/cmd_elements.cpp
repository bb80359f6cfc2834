#include "ql_wifi/mcu/cmd_elements.h"

#include "ql_wifi/os/linux/memory.h"

u8 *pTlvAppend(u8 *place, u16 tag, u16 length, void *element, u32 *total, u8 *count)
{
    if (!element || length == 0) {
        LOG(LOG_FW, LOG_ERROR, "%s::Can not append WTBL TLV", __func__);
        return place;
    }
    const TLV_HEADER header{tag, length};
    os_move_mem(element, &header, sizeof header);
    os_move_mem(place, element, length);
    *total += length;
    ++*count;
    return place + length;
}

CMD_MSG *alloc_record_cmd(VSMP_ADAPTER *pAd, const FwOp &op, RecordHeader header, std::span<const u8> elements)
{
    CMD_MSG *msg = alloc_cmd(pAd, op, sizeof header + u32(elements.size()));
    append_to_cmd(msg, header);
    append_to_cmd(msg, elements);
    return msg;
}
