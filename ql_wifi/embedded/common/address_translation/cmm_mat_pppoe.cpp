// Address translation for PPPoE (RFC 2516). In the discovery stage, a host is identified by a tag that its peer sends
// back. After the session confirmation (PADS), the host is identified by the session ID and the peer's MAC address.
#include "ql_wifi/embedded/common/address_translation/mat_proto.h"
#include "ql_wifi/embedded/common/address_translation/mat_table.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u32 DISCOVERY_AGE_LIMIT = 30000, SESSION_AGE_LIMIT = 3000; // ticks

constexpr u32 HEADER_LEN = 6, SESSION_AT = 2, PAYLOAD_LEN_AT = 4, TAG_HEADER_LEN = 4;
constexpr u32 OUR_TAG_LEN = TAG_HEADER_LEN + UID_LEN;
constexpr u8 VERSION_AND_TYPE = 0x11;
enum : u8 { PADO = 0x07, PADI = 0x09, PADR = 0x19, PADS = 0x65, PADT = 0xA7 };
enum : u16 { HOST_UNIQ = 0x0103, AC_COOKIE = 0x0104 };

// --- tables of hosts and sessions ----------------------------------------------------------------------------------
bool MATProto_PPPoEDis_Init(MAT_CFG *pMatCfg)
{
    if (!mat_alloc_table(pMatCfg, &pMatCfg->UidMacTable,
                         "MATProto_PPPoEDis_Init(): Allocate memory for UidMacTable failed!\n"))
        return false;
    pMatCfg->UidMacTable->valid = TRUE;
    if (!mat_alloc_table(pMatCfg, &pMatCfg->SesMacTable,
                         "MATProto_PPPoEDis_Init(): Allocate memory for SesMacTable failed!\n"))
        return false;
    pMatCfg->SesMacTable->valid = TRUE;
    return true;
}

bool PPPoEMacTable_release(MAT_CFG *pMatCfg)
{
    mat_free_table(&pMatCfg->UidMacTable);
    mat_free_table(&pMatCfg->SesMacTable);
    return true;
}

bool SesMacTableUpdate(MAT_CFG *pMatCfg, const u8 *inner, u16 session, const u8 *outer)
{
    if (!mat_table_is_valid(pMatCfg->SesMacTable))
        return false;
    // An entry is found by the session ID and the peer's address ("outer"). If two hosts behind the client link use the
    // same session, the later host replaces the earlier one.
    SESMAC_ENTRY *entry = mat_find_or_add_entry(
        pMatCfg, pMatCfg->SesMacTable, session % MAT_BUCKET_NUM, SESSION_AGE_LIMIT,
        [=](const SESMAC_ENTRY &known) { return known.sesID == session && same_address(known.outMac, outer); });
    if (!entry)
        return false;
    entry->sesID = session;
    os_move_mem(entry->inMac, inner, ADDR_LEN);
    os_move_mem(entry->outMac, outer, ADDR_LEN);
    return true;
}

const u8 *getInMacByOutMacFromSesMacTb(MAT_TABLE<SESMAC_ENTRY> *table, const u8 *outer, u16 session)
{
    if (!mat_table_is_valid(table))
        return nullptr;
    const SESMAC_ENTRY *entry =
        mat_find_and_refresh_entry(table, session % MAT_BUCKET_NUM, [=](const SESMAC_ENTRY &known) {
            return known.sesID == session && same_address(known.outMac, outer);
        });
    if (!entry)
        return nullptr;
    const u8 *mac = entry->inMac;
    LOG(LOG_CLIENT, LOG_TRACE, "%s(): find it! dstMac=%pM\n", __func__, mac);
    return mac;
}

// --- tags of the discovery stage -----------------------------------------------------------------------------------

// Key by which UidMacTable finds a host: the first UID_LEN bytes of a PPPoE tag's value, padded with zeros.
struct Key {
    u8 uid[UID_LEN];

    explicit Key(std::span<const u8> value) : uid{}
    {
        os_move_mem(uid, value.data(), std::min(u32(value.size()), UID_LEN));
    }
    u32 bucket() const
    {
        u8 mixed = 0;
        for (const u8 byte : uid)
            mixed ^= byte;
        return mixed % MAT_BUCKET_NUM;
    }
    bool matches_entry(const UIDMAC_ENTRY &entry) const { return os_equal_mem(entry.uIDStr, uid, UID_LEN); }
};

// Returns the payload behind the PPPoE header. If the header announces more bytes than the frame has, the payload ends
// with the frame.
std::span<const u8> pppoe_payload_of(FrameView pppoe)
{
    const FrameView payload = pppoe.from(HEADER_LEN);
    return payload.left.first(std::min<u32>(pppoe.get_be16(PAYLOAD_LEN_AT), payload.size()));
}

// Returns the value of the first tag of this type whose value is not empty. Empty: there is no such tag.
std::span<const u8> find_pppoe_tag_value(std::span<const u8> payload, u16 type)
{
    FrameView left{payload};
    while (left.has(TAG_HEADER_LEN)) {
        const u16 found = left.get_be16(0), len = left.get_be16(2);
        left.consume_bytes(TAG_HEADER_LEN);
        const std::span<const u8> value = left.consume_bytes(len);
        if (found == type && !value.empty())
            return value;
    }
    return {};
}

void change_pppoe_payload_len(std::span<u8> pppoe, s32 by)
{
    const be16 len = u16(FrameView{pppoe}.get_be16(PAYLOAD_LEN_AT) + by);
    os_move_mem(&pppoe[PAYLOAD_LEN_AT], &len, sizeof len);
}

// Adds a tag with the entry's uIDStr behind the existing tags. Returns the packet, or a copy that has room for the tag.
// Null: no memory.
NDIS_PACKET *add_pppoe_tag(NDIS_PACKET *pkt, u32 pppoe_at, u16 type, const UIDMAC_ENTRY &entry)
{
    const u32 tag_at = pppoe_at + HEADER_LEN + u32(pppoe_payload_of(view_of(pkt).from(pppoe_at)).size());
    NDIS_PACKET *work = copy_packet_if_not_writable(pkt, OUR_TAG_LEN);
    if (!work)
        return nullptr;
    packet_put(work, OUR_TAG_LEN);
    const std::span<u8> frame = bytes_of(work);
    const u32 behind = tag_at + OUR_TAG_LEN; // end of the new tag; the padding of the Ethernet frame moves here
    os_move_mem(frame.data() + behind, &frame[tag_at], u32(frame.size()) - behind);
    const be16 header[] = {type, u16(UID_LEN)};
    os_move_mem(&frame[tag_at], header, sizeof header);
    os_move_mem(&frame[tag_at + sizeof header], entry.uIDStr, UID_LEN);
    change_pppoe_payload_len(frame.subspan(pppoe_at), OUR_TAG_LEN);
    return work;
}

void remove_pppoe_tag(NDIS_PACKET *pkt, u32 pppoe_at, const u8 *value)
{
    const std::span<u8> frame = bytes_of(pkt);
    const u32 behind = u32(value - frame.data()) + UID_LEN;
    os_move_mem(&frame[behind - OUR_TAG_LEN], frame.data() + behind, u32(frame.size()) - behind);
    change_pppoe_payload_len(frame.subspan(pppoe_at), -s32(OUR_TAG_LEN));
    packet_trim(pkt, pkt->len - OUR_TAG_LEN);
}

// --- discovery stage -----------------------------------------------------------------------------------------------
u16 pppoe_session_id_of(FrameView pppoe) { return pppoe.get_be16(SESSION_AT); }

UIDMAC_ENTRY *learn_pppoe_host(MAT_CFG *pMatCfg, const u8 *mac, const Key &key)
{
    UIDMAC_ENTRY *entry = mat_find_or_add_entry(
        pMatCfg, pMatCfg->UidMacTable, key.bucket(), DISCOVERY_AGE_LIMIT,
        [&](const UIDMAC_ENTRY &known) { return key.matches_entry(known) && same_address(known.macAddr, mac); });
    if (!entry)
        return nullptr;
    os_move_mem(entry->uIDStr, key.uid, UID_LEN);
    os_move_mem(entry->macAddr, mac, ADDR_LEN);
    return entry;
}

NDIS_PACKET *MATProto_PPPoEDis_Tx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 pppoe_at, const u8 *)
{
    const FrameView pppoe = view_of(pkt).from(pppoe_at);
    const u8 code = pppoe.byte(1), *source = source_address_of(pkt), *dest = pkt->data;
    const bool from_server = code == PADO || code == PADS;
    if (!pppoe.has(HEADER_LEN) || pppoe.byte(0) != VERSION_AND_TYPE || (!from_server && code != PADI && code != PADR))
        return nullptr;

    if (code == PADS)
        SesMacTableUpdate(pMatCfg, source, pppoe_session_id_of(pppoe), dest);
    if (!mat_table_is_valid(pMatCfg->UidMacTable))
        return nullptr;
    const u16 type = from_server ? AC_COOKIE : HOST_UNIQ;
    const std::span<const u8> tag = find_pppoe_tag_value(pppoe_payload_of(pppoe), type);
    const std::span<const u8> address{from_server ? dest : source, ADDR_LEN};
    UIDMAC_ENTRY *entry = learn_pppoe_host(pMatCfg, source, Key(tag.empty() ? address : tag));
    if (!entry)
        return nullptr;
    entry->isSrv = from_server;
    entry->uIDAddbyUs = tag.empty();
    if (!tag.empty())
        return nullptr;
    NDIS_PACKET *work = add_pppoe_tag(pkt, pppoe_at, type, *entry);
    return work == pkt ? nullptr : work;
}

const u8 *MATProto_PPPoEDis_Rx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 pppoe_at)
{
    const FrameView pppoe = view_of(pkt).from(pppoe_at);
    const u8 code = pppoe.byte(1);
    const u16 session = pppoe_session_id_of(pppoe);
    if (!pppoe.has(HEADER_LEN) || pppoe.byte(0) != VERSION_AND_TYPE)
        return nullptr;
    if (code == PADT)
        return getInMacByOutMacFromSesMacTb(pMatCfg->SesMacTable, source_address_of(pkt), session);
    const bool from_server = code == PADO || code == PADS;
    if ((!from_server && code != PADR) || !mat_table_is_valid(pMatCfg->UidMacTable))
        return nullptr;

    const std::span<const u8> tag = find_pppoe_tag_value(pppoe_payload_of(pppoe), from_server ? HOST_UNIQ : AC_COOKIE);
    if (tag.empty())
        return nullptr;
    const Key key(tag);
    const UIDMAC_ENTRY *entry = mat_find_and_refresh_entry(
        pMatCfg->UidMacTable, key.bucket(), [&](const UIDMAC_ENTRY &known) { return key.matches_entry(known); });
    if (!entry)
        return nullptr;
    // Removes the tag if the driver has added it. The driver's tags have UID_LEN bytes. A longer tag belongs to the
    // host, even if it begins with the same bytes.
    if (entry->uIDAddbyUs && tag.size() == UID_LEN)
        remove_pppoe_tag(pkt, pppoe_at, tag.data());
    if (code == PADS)
        SesMacTableUpdate(pMatCfg, entry->macAddr, session, source_address_of(pkt));
    return entry->macAddr;
}

// --- session stage -------------------------------------------------------------------------------------------------
bool skip_table_init_and_exit(MAT_CFG *) { return true; }
NDIS_PACKET *MATProto_PPPoESes_Tx(MAT_CFG *, NDIS_PACKET *, u32, const u8 *) { return nullptr; }

const u8 *MATProto_PPPoESes_Rx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 pppoe_at)
{
    const FrameView pppoe = view_of(pkt).from(pppoe_at);
    return pppoe.has(HEADER_LEN)
               ? getInMacByOutMacFromSesMacTb(pMatCfg->SesMacTable, source_address_of(pkt), pppoe_session_id_of(pppoe))
               : nullptr;
}

} // namespace

extern const MAT_PROTO_HANDLE MATProtoPPPoEDisHandle{MATProto_PPPoEDis_Init, MATProto_PPPoEDis_Tx, MATProto_PPPoEDis_Rx,
                                                     PPPoEMacTable_release};
extern const MAT_PROTO_HANDLE MATProtoPPPoESesHandle{skip_table_init_and_exit, MATProto_PPPoESes_Tx,
                                                     MATProto_PPPoESes_Rx, skip_table_init_and_exit};

void dumpSesMacTb(const MAT_CFG *pMatCfg, int bucket)
{
    if (!mat_table_is_valid(pMatCfg->SesMacTable)) {
        LOG(LOG_CFG, LOG_OFF, "SesMacTable not init yet, so cannot do dump!\n");
        return;
    }
    LOG(LOG_CFG, LOG_OFF, "%s():\n", __func__);
    mat_dump_table(pMatCfg->SesMacTable, bucket, [](int slot, const SESMAC_ENTRY &entry) {
        const u8 *in = entry.inMac, *out = entry.outMac;
        LOG(LOG_CFG, LOG_OFF, "SesMac[%d]:\n", slot);
        LOG(LOG_CFG, LOG_OFF, "\tsesID=%d,inMac=%pM,outMac=%pM,lastTime=0x%lx, pNext=%p\n", entry.sesID, in, out,
            entry.lastTime, static_cast<const void *>(entry.next));
    });
}

void dumpUidMacTb(const MAT_CFG *pMatCfg, int bucket)
{
    if (!mat_table_is_valid(pMatCfg->UidMacTable)) {
        LOG(LOG_CFG, LOG_OFF, "UidMacTable not init yet, so cannot do dump!\n");
        return;
    }
    LOG(LOG_CFG, LOG_OFF, "%s():\n", __func__);
    mat_dump_table(pMatCfg->UidMacTable, bucket, [](int slot, const UIDMAC_ENTRY &entry) {
        LOG(LOG_CFG, LOG_OFF, "UidMac[%d]:\n", slot);
        LOG(LOG_CFG, LOG_OFF, "\tisSrv=%d, uIDAddbyUs=%d, Mac=%pM, lastTime=0x%lx, pNext=%p\n", entry.isSrv,
            entry.uIDAddbyUs, entry.macAddr, entry.lastTime, static_cast<const void *>(entry.next));
        LOG_PIECE(LOG_CFG, LOG_OFF, "\tuIDStr=");
        for (const u8 byte : entry.uIDStr)
            LOG_PIECE(LOG_CFG, LOG_OFF, "%02x", byte);
        LOG_PIECE(LOG_CFG, LOG_OFF, "\n");
    });
}
