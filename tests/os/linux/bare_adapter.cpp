#include "tests/os/linux/bare_adapter.h"

#include "ql_wifi/mcu/fw_channel.h"
#include "ql_wifi/os/linux/log.h"

u32 RegisterCard::read(u32 offset) { return gone ? 0xFFFFFFFF : registers[offset]; }

void RegisterCard::write(u32 offset, u32 value)
{
    char text[32];
    snprintf(text, sizeof text, "%x=%x ", offset, value);
    writes += text;
    if (gone)
        return;
    registers[offset] = offset == INT_SOURCE ? registers[offset] & ~value : value;
    setLine();
}

void RegisterCard::fire(u32 sources)
{
    registers[INT_SOURCE] |= sources;
    setLine();
}

BareAdapter::BareAdapter(kern::Options options) : kernel(std::move(options)), bound(kernel, card)
{
    DebugLevel = LOG_TRACE;
    pAd->chipOps.SendCmdMsg = [](VSMP_ADAPTER *, CMD_MSG *msg) { // no firmware listens
        DuvozForceFreeCmdMsg(msg);
        return STATUS_OK;
    };
}
