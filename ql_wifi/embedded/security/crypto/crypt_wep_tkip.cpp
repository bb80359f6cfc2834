#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

#include <utility>

void ARC4_INIT(ARC4_CTX *ctx, const u8 *key, u32 key_len)
{
    ctx->X = ctx->Y = 0;
    for (u32 i = 0; i < sizeof ctx->S; i++)
        ctx->S[i] = u8(i);
    for (u32 i = 0, j = 0; i < sizeof ctx->S; i++) {
        j = u8(j + ctx->S[i] + key[i % key_len]);
        std::swap(ctx->S[i], ctx->S[j]);
    }
}

static u8 next_rc4_byte(ARC4_CTX *ctx)
{
    ctx->X = u8(ctx->X + 1);
    ctx->Y = u8(ctx->Y + ctx->S[ctx->X]);
    std::swap(ctx->S[ctx->X], ctx->S[ctx->Y]);
    return ctx->S[u8(ctx->S[ctx->X] + ctx->S[ctx->Y])];
}

void ARC4_Compute(ARC4_CTX *ctx, const u8 *in, u32 len, u8 *out)
{
    for (u32 i = 0; i < len; i++)
        out[i] = in[i] ^ next_rc4_byte(ctx);
}

void ARC4_Discard_KeyLength(ARC4_CTX *ctx, u32 len)
{
    while (len--)
        next_rc4_byte(ctx);
}

void TKIP_GTK_KEY_WRAP(const u8 *kek, const u8 *iv, const u8 *data, u32 len, u8 *out)
{
    u8 seed[32];
    os_move_mem(seed, iv, 16);
    os_move_mem(seed + 16, kek, 16);
    ARC4_CTX rc4;
    ARC4_INIT(&rc4, seed, sizeof seed);
    ARC4_Discard_KeyLength(&rc4, 256);
    ARC4_Compute(&rc4, data, len, out);
}

void TKIP_GTK_KEY_UNWRAP(const u8 *kek, const u8 *iv, const u8 *data, u32 len, u8 *out)
{
    TKIP_GTK_KEY_WRAP(kek, iv, data, len, out);
}

// --- WEP ---------------------------------------------------------------------------------------------------

static constexpr auto FCSTAB_32 = [] {
    std::array<u32, 256> table{};
    for (u32 i = 0; i < table.size(); i++) {
        table[i] = i;
        for (u32 bit = 0; bit < 8; bit++)
            table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xEDB88320 : 0);
    }
    return table;
}();

u32 VSMP_CALC_FCS32(u32 crc, const u8 *data, u32 len)
{
    while (len--)
        crc = FCSTAB_32[u8(crc ^ *data++)] ^ crc >> 8;
    return crc;
}

static le32 icv_of(const u8 *data, u32 len) { return ~VSMP_CALC_FCS32(0xFFFFFFFF, data, len); }

void VSMPInitWepEngine(const u8 *iv, const SEC_WEP_KEY *key, ARC4_CTX *rc4)
{
    u8 seed[WEP_IV_LEN + sizeof key->Key];
    os_move_mem(seed, iv, WEP_IV_LEN);
    os_move_mem(seed + WEP_IV_LEN, key->Key, key->KeyLen);
    ARC4_INIT(rc4, seed, WEP_IV_LEN + key->KeyLen);
}

void VSMPConstructWEPIVHdr(u8 key_idx, const u8 *iv, u8 *header)
{
    os_move_mem(header, iv, WEP_IV_LEN);
    header[WEP_IV_LEN] = u8(key_idx << 6);
}

bool VSMPSoftEncryptWEP(const u8 *iv, const SEC_WEP_KEY *key, u8 *data, u32 len)
{
    if (key->KeyLen == 0) {
        LOG(LOG_SEC, LOG_ERROR, "%s : The key is empty !\n", __func__);
        return false;
    }

    const le32 icv = icv_of(data, len);
    os_move_mem(data + len, &icv, WEP_ICV_LEN);
    ARC4_CTX rc4;
    VSMPInitWepEngine(iv, key, &rc4);
    ARC4_Compute(&rc4, data, len + WEP_ICV_LEN, data);
    return true;
}

bool VSMPSoftDecryptWEP(const SEC_WEP_KEY *key, u8 *frame, u32 *len)
{
    if (*len < WEP_IV_HDR_LEN + WEP_ICV_LEN)
        return false;
    if (key->KeyLen == 0) {
        LOG(LOG_SEC, LOG_ERROR, "%s : The key is not available !\n", __func__);
        return false;
    }

    const u32 payload_len = *len - WEP_IV_HDR_LEN - WEP_ICV_LEN;
    ARC4_CTX rc4;
    VSMPInitWepEngine(frame, key, &rc4);
    ARC4_Compute(&rc4, frame + WEP_IV_HDR_LEN, payload_len + WEP_ICV_LEN, frame);
    const le32 icv = icv_of(frame, payload_len);
    if (!os_equal_mem(frame + payload_len, &icv, WEP_ICV_LEN)) {
        LOG(LOG_SEC, LOG_ERROR, "! WEP Data CRC Error !\n");
        return false;
    }
    *len = payload_len;
    return true;
}

// --- Michael, the MIC of TKIP ------------------------------------------------------------------------------

static u32 get_word(const u8 *bytes) { return *reinterpret_cast<const le32 *>(bytes); }

void VSMPTkipSetMICKey(MIC_ENGINE *mic, const u8 *mic_key)
{
    *mic = {.K0 = get_word(mic_key), .K1 = get_word(mic_key + 4)};
    mic->L = mic->K0;
    mic->R = mic->K1;
}

static void append_michael_byte(MIC_ENGINE *mic, u8 byte)
{
    mic->PartialWord |= u32(byte) << 8 * mic->PartialBytes;
    if (++mic->PartialBytes < 4)
        return;

    u32 l = mic->L ^ mic->PartialWord, r = mic->R;
    r ^= std::rotl(l, 17);
    l += r;
    r ^= (l & 0xFF00FF00) >> 8 | (l & 0x00FF00FF) << 8;
    l += r;
    r ^= std::rotl(l, 3);
    l += r;
    r ^= std::rotr(l, 2);
    l += r;
    mic->L = l;
    mic->R = r;
    mic->PartialWord = mic->PartialBytes = 0;
}

void VSMPTkipAppend(MIC_ENGINE *mic, const u8 *data, u32 len)
{
    while (len--)
        append_michael_byte(mic, *data++);
}

void VSMPTkipGetMIC(MIC_ENGINE *mic)
{
    constexpr u8 end[] = {0x5A, 0, 0, 0, 0};
    VSMPTkipAppend(mic, end, sizeof end);
    while (mic->PartialBytes)
        append_michael_byte(mic, 0);
    const le32 result[] = {mic->L, mic->R};
    os_move_mem(mic->MIC, result, sizeof mic->MIC);
}

void VSMPInitMICEngine(MIC_ENGINE *mic, const u8 *da, const u8 *sa, u8 priority, const u8 *mic_key)
{
    const u8 priority_word[4] = {priority};
    VSMPTkipSetMICKey(mic, mic_key);
    VSMPTkipAppend(mic, da, ADDR_LEN);
    VSMPTkipAppend(mic, sa, ADDR_LEN);
    VSMPTkipAppend(mic, priority_word, sizeof priority_word);
}

MIC_ENGINE VSMPCalculateMICValue(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, const u8 *llc_snap, const u8 *mic_key,
                                 u8 wdev_idx)
{
    constexpr u32 TYPE_AT = 12, HEADER = 14, VLAN_TAG = 4;
    PACKET_INFO info;
    u8 *frame;
    u32 len;
    VSMP_QueryPacketInfo(pkt, &info, &frame, &len);

    const PacketControlBlock &marks = packet_control_block(pkt);
    const WDEV *wdev = wdev_at(pAd, wdev_idx);
    const u8 *da = frame, *sa = frame + ADDR_LEN;
    const MAC_TABLE_ENTRY *peer = marks.wcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[marks.wcid] : nullptr;
    // A client link sends the frame with its own address, or with that of a repeater client.
    if (wdev && wdev->wdev_type == WDEV_TYPE_APCLI)
        sa = peer && peer->IsReptCli ? peer->ProxyAddr : wdev->if_addr;
    else if (da[0] & 1 && marks.wcid != 0 && marks.wcid < MAX_LEN_OF_MAC_TABLE) // group frame sent to one station
        da = pAd->MacTab.Content[marks.wcid].Addr;

    MIC_ENGINE mic;
    VSMPInitMICEngine(&mic, da, sa, marks.user_priority, mic_key);
    // The chip removes the VLAN tag of a packet with PKT_KIND_VLAN. Any other tag is sent, and covered by the MIC.
    const u32 tag = marks.kind & PKT_KIND_VLAN ? VLAN_TAG : 0;
    if (llc_snap) {
        VSMPTkipAppend(&mic, llc_snap, 6);
        VSMPTkipAppend(&mic, frame + TYPE_AT + tag, 2);
    }
    if (len > HEADER + tag)
        VSMPTkipAppend(&mic, frame + HEADER + tag, len - HEADER - tag);
    VSMPTkipGetMIC(&mic);
    return mic;
}

bool VSMPTkipCompareMICValue(VSMP_ADAPTER *, const u8 *data, const u8 *da, const u8 *sa, const u8 *mic_key, u8 priority,
                             u32 len)
{
    MIC_ENGINE mic;
    VSMPInitMICEngine(&mic, da, sa, priority, mic_key);
    VSMPTkipAppend(&mic, data, len);
    VSMPTkipGetMIC(&mic);
    if (os_equal_mem(mic.MIC, data + len, sizeof mic.MIC))
        return true;
    LOG(LOG_SEC, LOG_ERROR, "VSMPTkipCompareMICValue(): TKIP MIC Error !\n");
    return false;
}
