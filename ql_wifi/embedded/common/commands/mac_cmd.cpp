// Private commands that access registers ("mac") and print DMA descriptors ("descinfo").
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/commands/cmd_args.h"
#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/embedded/common/rings/ring_monitor.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

namespace {

// Registers from this address on can be read only by administrators, because the chip's memory contains keys.
constexpr u32 UNPRIVILEGED_REG_END = 0x40000;
constexpr u32 WINDOW_SIZE = 0x100000;

// --- "mac" ----------------------------------------------------------------------------------------------------------
// Reads a register, or writes it if value is not null. address: a chip address, or an offset in the register window.
// Addresses outside the window are accessed by chip_read() and chip_write().
u32 access_register(VSMP_ADAPTER *pAd, u32 address, const u32 *value)
{
    u32 offset = address & ~3u;
    if (!ql_mac_cr_range_mapping(pAd, &offset) && offset >= WINDOW_SIZE) {
        if (value)
            chip_write(pAd, offset, *value);
        return value ? *value : chip_read(pAd, offset);
    }
    if (value)
        reg_write(pAd, offset, *value);
    return value ? *value : reg_read(pAd, offset);
}

// ends the text at the separator; returns the text behind the separator, or null if there is none
char *split_text_at(char *text, char separator)
{
    char *found = std::strchr(text, separator);
    if (found)
        *found++ = 0;
    return found;
}

struct RegisterRange {
    u32 first, last, value;
    bool writes;
};
bool parse_register_range(char *text, RegisterRange *item)
{
    const char *value = split_text_at(text, '='), *end = split_text_at(text, '-');
    item->writes = value;
    if (!parse_hex_string(text, &item->first)) {
        LOG(LOG_CFG, LOG_ERROR, "Invalid MAC CR Addr, str=%s\n", text);
        return false;
    }
    item->last = item->first;
    if (end && !parse_hex_string(end, &item->last)) {
        LOG(LOG_CFG, LOG_ERROR, "Invalid Range End MAC CR Addr[0x%x], str=%s\n", item->first, end);
        return false;
    }
    if (item->last < item->first) {
        LOG(LOG_CFG, LOG_ERROR, "Invalid Range MAC Addr[%s - %s] => [0x%x - 0x%x]\n", text, end, item->first,
            item->last);
        return false;
    }
    if (value && (!*value || !parse_hex_string(value, &item->value))) {
        LOG(LOG_CFG, LOG_ERROR, "Invalid MAC value[0x%s]\n", value);
        return false;
    }
    return true;
}

// Reads all registers of the range, or writes only the first one. Appends each value to the reply. Returns false if the
// reply is full.
bool access_register_range(VSMP_ADAPTER *pAd, const RegisterRange &item, ReplyText &reply)
{
    for (u64 address = item.first; address <= (item.writes ? item.first : item.last); address += 4) {
        const u32 value = access_register(pAd, u32(address), item.writes ? &item.value : nullptr);
        LOG(LOG_CFG, item.writes ? LOG_INFO : LOG_TRACE, "MacAddr=0x%x, MacValue=0x%x\n", u32(address), value);
        if (!reply.add("[0x%04x]:%08x  ", u32(address), value))
            return false;
    }
    return true;
}

void log_mac_registers(VSMP_ADAPTER *pAd)
{
    for (u32 offset = 0x1000; offset <= 0x16FC; offset += 4)
        LOG(LOG_CFG, LOG_TRACE, "%08x = %08x\n", offset, reg_read(pAd, offset));
}

int VSMPIoctlMAC(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    char text[256] = {}; // copy of the command, because the caller could change its own buffer while the command runs
    if (const int status = call.req->length < 2 ? 0 : copy_request_text(call.req, text))
        return status;
    char *next = text + std::strspn(text, " ");
    LOG(LOG_CFG, LOG_OFF, "%s():after trim space, ptr len=%zu, pointer(%p)=%s!\n", __func__, std::strlen(next),
        static_cast<const void *>(next), next);

    ReplyText reply(pAd, call.req);
    if (!*next)
        log_mac_registers(pAd);
    for (char *one = *next ? next : nullptr; one; one = next) {
        next = split_text_at(one, ',');
        LOG(LOG_CFG, LOG_TRACE, "seg_str[%zu]=%s\n", std::strlen(one), one);
        RegisterRange item;
        if (!parse_register_range(one, &item))
            break;
        if ((item.writes || item.last >= UNPRIVILEGED_REG_END) && !capable_net_admin())
            return -T_EPERM;
        if (!access_register_range(pAd, item, reply))
            break;
        if (next)
            LOG(LOG_CFG, LOG_TRACE, "NextRound: ptr[%zu]=%s\n", std::strlen(next), next);
    }
    const int status = reply.send(call.req);
    LOG(LOG_CFG, LOG_INFO, "<==%s()\n", __func__);
    return status;
}

// --- command "descinfo" ---------------------------------------------------------------------------------------------
#define PRINT(...) LOG(LOG_CFG, LOG_OFF, __VA_ARGS__)

void print_tx_descriptors(VSMP_ADAPTER *pAd, std::span<const RING_CELL> cells)
{
    for (u32 i = 0; i < cells.size(); i++) {
        const RING_CELL &cell = cells[i];
        PRINT("Desc #%d\n", i);
        if (cell.AllocVa)
            dump_txd(pAd, cell.AllocVa);
        else
            PRINT("TXD null!!\n");
        if (cell.DmaBuf.AllocVa) {
            dump_tmac_info(pAd, txd_at(cell.DmaBuf.AllocVa));
            PRINT("pkt physical address = %x\n", cell.PacketPa);
        } else {
            PRINT("pkt is null\n");
        }
    }
}

void print_rx_descriptors(VSMP_ADAPTER *pAd, std::span<const RING_CELL> cells)
{
    for (u32 i = 0; i < cells.size(); i++) {
        PRINT("Desc #%d\n", i);
        if (!cells[i].AllocVa) {
            PRINT("RXD null!!\n");
            continue;
        }
        dump_rxd(pAd, cells[i].AllocVa);
        PRINT("pRxD->DDONE = %x\n", cells[i].AllocVa->word1 >> 31);
    }
}

struct ABSENT_RING { // a ring that other chips have, but not this chip
    u32 number, cells;
    const char *title, *no_descriptor;
};
constexpr ABSENT_RING kAbsentRings[] = {
    {4, 128, "Mgmt Ring ---------------------------------\n", "TXD null!!!\n"},
    {7, 1024, "BMC ring---------------------------------------------\n", "TXD null!!\n"},
    {8, 20, "BCN ring---------------------------------------------\n", "TXD null!!!\n"},
};

bool Show_DescInfo_Proc(VSMP_ADAPTER *pAd, char *arg)
{
    constexpr u32 control = 5, received = 12, none = 255;
    const u32 ring = arg && *arg ? u32(os_str_tol(arg, nullptr, 10)) : none;
    for (const ABSENT_RING &row : kAbsentRings) {
        if (row.number != ring)
            continue;
        PRINT(row.title);
        for (u32 i = 0; i < row.cells; i++) {
            PRINT("Desc #%d\n", i);
            PRINT(row.no_descriptor);
            PRINT("pkt is null\n");
        }
        return true;
    }
    if (ring < TX_RING_NUM) {
        PRINT("Tx Ring %d ---------------------------------\n", ring);
        print_tx_descriptors(pAd, pAd->TxRing[ring].Cell);
    } else if (ring == control) {
        PRINT("Control ring---------------------------------------------\n");
        print_tx_descriptors(pAd, pAd->CtrlRing.Cell);
    } else if (ring == received) {
        for (u32 i = 0; i < RX_RING_NUM; i++) {
            PRINT("Rx Ring %d ---------------------------------\n", i);
            print_rx_descriptors(pAd, pAd->RxRing[i].Cell);
        }
    } else {
        LOG(LOG_CFG, LOG_ERROR, "Unknown QueIdx(%d)\n", ring);
    }
    return true;
}

constexpr PRIV_CMD_ENTRY kShow[] = {{"descinfo", Show_DescInfo_Proc, CMD_FOR_ANY, CMD_NEEDS_ADMIN}};
constexpr IOCTL_CODE_ROW kCodes[] = {{CMD_VSPRIV_IOCTL_MAC, VSMPIoctlMAC}};

} // namespace

const COMMAND_FILE mac_cmds{.show = kShow, .codes = kCodes};
