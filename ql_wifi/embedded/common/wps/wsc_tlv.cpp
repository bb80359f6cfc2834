#include "ql_wifi/embedded/common/wps/wsc_tlv.h"

#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <array>

namespace {

constexpr u8 WFA_VENDOR_ID[] = {0x00, 0x37, 0x2A};
constexpr u32 HEAD_LEN = 4;

struct OWN_LENGTH {
    u8 id; // 0x1000 less
    u16 len;
};
constexpr OWN_LENGTH kOwnLengths[] = {
    {0x01, 2},   {0x02, 2},   {0x03, 2},   {0x04, 2},  {0x05, 8},   {0x08, 2},  {0x09, 2},  {0x0A, 64},   {0x0B, 76},
    {0x0C, 1},   {0x0D, 1},   {0x0E, 255}, {0x0F, 2},  {0x10, 2},   {0x11, 32}, {0x12, 2},  {0x14, 32},   {0x15, 32},
    {0x16, 16},  {0x17, 16},  {0x18, 255}, {0x1A, 16}, {0x1B, 4},   {0x1C, 80}, {0x1E, 8},  {0x1F, 16},   {0x20, 6},
    {0x21, 64},  {0x22, 1},   {0x23, 32},  {0x24, 32}, {0x26, 1},   {0x28, 1},  {0x29, 32}, {0x2A, 64},   {0x2C, 58},
    {0x2D, 4},   {0x2F, 1},   {0x30, 1},   {0x31, 1},  {0x32, 192}, {0x33, 1},  {0x34, 1},  {0x35, 1},    {0x36, 1},
    {0x38, 1},   {0x39, 16},  {0x3A, 1},   {0x3B, 1},  {0x3C, 1},   {0x3D, 32}, {0x3E, 32}, {0x3F, 16},   {0x40, 16},
    {0x41, 1},   {0x42, 32},  {0x44, 1},   {0x45, 32}, {0x46, 1},   {0x47, 16}, {0x48, 16}, {0x49, 1024}, {0x4A, 1},
    {0x4B, 255}, {0x4C, 255}, {0x4D, 64},  {0x4E, 8},  {0x4F, 20},  {0x50, 32}, {0x51, 4},  {0x52, 2},    {0x53, 2},
    {0x54, 8},   {0x56, 1},   {0x57, 1},   {0x59, 8},  {0x60, 32},  {0x61, 1},  {0x62, 1},
};
constexpr u32 WITH_OWN_LENGTH = 0x63;
constexpr std::array<u16, WITH_OWN_LENGTH> kLengths = [] {
    std::array<u16, WITH_OWN_LENGTH> lengths{};
    for (const OWN_LENGTH &row : kOwnLengths)
        lengths[row.id] = row.len;
    return lengths;
}();

u32 own_length(u16 type) { return u8(type) < WITH_OWN_LENGTH ? kLengths[u8(type)] : 0; }

} // namespace

// --- reading ----------------------------------------------------------------------------------------------------------
u32 ATTRIBUTE::number() const
{
    u32 number = 0;
    for (const u8 byte : value.first(std::min<std::size_t>(value.size(), sizeof number)))
        number = number << 8 | byte;
    return number;
}

bool next_attribute(std::span<const u8> &message, ATTRIBUTE *attribute)
{
    if (message.size() <= HEAD_LEN)
        return false;
    const u32 len = u32(message[2] << 8 | message[3]);
    if (message.size() - HEAD_LEN < len)
        return false;
    *attribute = {u16(message[0] << 8 | message[1]), message.subspan(HEAD_LEN, len)};
    message = message.subspan(HEAD_LEN + len);
    return true;
}

std::span<const u8> WscParseV2SubItem(u8 id, std::span<const u8> extension)
{
    constexpr u32 item_head = 2;
    std::span<const u8> rest = extension.subspan(std::min(extension.size(), sizeof WFA_VENDOR_ID));
    while (rest.size() >= item_head && rest.size() - item_head >= rest[1]) {
        if (rest[0] == id)
            return rest.subspan(item_head, rest[1]);
        rest = rest.subspan(item_head + rest[1]);
    }
    return {};
}

// --- writing ----------------------------------------------------------------------------------------------------------
u32 AppendWSCTLV(WSC_WRITER *out, u16 type, const void *value, u32 len)
{
    if (len == 0)
        len = own_length(type);
    if (out->room.size() - out->len < HEAD_LEN + len) {
        out->overflow = true;
        return 0;
    }
    u8 *const to = out->room.data() + out->len;
    const u8 head[HEAD_LEN] = {u8(type >> 8), u8(type), u8(len >> 8), u8(len)};
    os_move_mem(to, head, sizeof head);
    os_move_mem(to + HEAD_LEN, value, len);
    out->len += HEAD_LEN + len;
    return HEAD_LEN + len;
}

u32 append_number(WSC_WRITER *out, u16 type, u32 value)
{
    const be32 bytes{value};
    const u32 len = std::min<u32>(own_length(type), sizeof bytes);
    return AppendWSCTLV(out, type, bytes.byte + sizeof bytes - len, len);
}

u32 append_text(WSC_WRITER *out, u16 type, std::span<const char> text)
{
    return AppendWSCTLV(out, type, text.data(), u32(std::find(text.begin(), text.end(), 0) - text.begin()));
}

u32 append_bytes(WSC_WRITER *out, std::span<const u8> bytes)
{
    if (out->room.size() - out->len < bytes.size()) {
        out->overflow = true;
        return 0;
    }
    os_move_mem(out->room.data() + out->len, bytes.data(), u32(bytes.size()));
    out->len += u32(bytes.size());
    return u32(bytes.size());
}

// --- version 2 --------------------------------------------------------------------------------------------------------
static u32 WscAppendV2SubItem(u8 id, const void *value, u32 len, u8 *out)
{
    out[0] = id;
    out[1] = u8(len);
    os_move_mem(out + 2, value, len);
    return 2 + len;
}

void WscGenV2Msg(const WSC_CTRL *wsc, const WSC_SELECTED *selected, WSC_WRITER *out)
{
    constexpr u8 everybody[ADDR_LEN] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    u8 extension[sizeof WFA_VENDOR_ID + 3 + 2 + sizeof selected->Addr];
    os_move_mem(extension, WFA_VENDOR_ID, sizeof WFA_VENDOR_ID);
    u32 len = sizeof WFA_VENDOR_ID;
    len += WscAppendV2SubItem(WSC_V2_VERSION2, &wsc->RegData.SelfInfo.Version2, 1, extension + len);
    if (selected && selected->AddrNum)
        len +=
            WscAppendV2SubItem(WSC_V2_AUTHORIZED_MACS, selected->Addr, selected->AddrNum * ADDR_LEN, extension + len);
    else if (selected)
        len += WscAppendV2SubItem(WSC_V2_AUTHORIZED_MACS, everybody, sizeof everybody, extension + len);
    AppendWSCTLV(out, WSC_ID_VENDOR_EXT, extension, len);
}

void append_extra(const WSC_CTRL *wsc, WSC_WRITER *out)
{
    if (wsc->ExtraLen)
        AppendWSCTLV(out, wsc->ExtraTag, wsc->ExtraData, wsc->ExtraLen);
}
