// Fuzzes the parsers of EAPOL-Key frames, for both ends of a handshake, and of the security element in an association
// request. The first byte of an input is its type. The rest is the key data of a frame with correct lengths, MIC and
// encryption, or a whole frame, or a security element. Seeds: security.seeds
#include "board/board.h"

#include "ql_wifi/embedded/security/crypto/crypt_aes.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/embedded/security/wpa/eapol_key.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static VSMP_ADAPTER *open_board_adapter()
{
    // The board is never destroyed: it ends with the process.
    static Board *const board = std::make_unique<Board>(BoardOptions{.debug = 0}).release();
    if (board->open("vn0"))
        __builtin_trap();
    return VsmpOsGetNetDevPriv(board->kernel.device("vn0"));
}

// Builds an EAPOL-Key frame with correct lengths and MIC. All keys are zero, as in the peer's record.
static std::vector<u8> build_eapol_key_frame(std::span<const u8> data, bool wrapped)
{
    constexpr u8 keys[LEN_PTK] = {};
    constexpr u16 aes = 2;
    std::vector<u8> plain(data.begin(), data.end());
    if (wrapped)
        plain.resize(std::max<std::size_t>(16, (plain.size() + 7) / 8 * 8));
    u32 length = u32(plain.size()) + 8 * wrapped;
    std::vector<u8> packet(sizeof(EapolKey) + length);
    if (wrapped)
        AES_Key_Wrap(plain.data(), u32(plain.size()), keys + PTK_KEK, 16, &packet[sizeof(EapolKey)], &length);
    else
        std::copy(plain.begin(), plain.end(), packet.begin() + sizeof(EapolKey));
    auto &key = *reinterpret_cast<EapolKey *>(packet.data());
    key.KeyInfo = aes;
    key.DataLen = u16(length);
    key.BodyLen = u16(packet.size() - 4);
    VS_HMAC_SHA1(keys, 16, packet.data(), u32(packet.size()), key.Mic, sizeof key.Mic);
    return packet;
}

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    static VSMP_ADAPTER *const pAd = open_board_adapter();
    if (!size)
        return 0;
    const std::span<const u8> input(data + 1, std::min<std::size_t>(size - 1, 1500));
    const u8 message = data[0] % 8;

    // This record and the inputs are heap blocks of exact size, so that AddressSanitizer finds accesses beyond their
    // end.
    auto entry = std::make_unique<MAC_TABLE_ENTRY>();
    SEC_CONFIG &sec = entry->SecConfig;
    entry->wdev = &pAd->ApCfg.MBSSID[0].wdev;
    sec.PairwiseCipher = sec.GroupCipher = CIPHER_CCMP128;
    sec.AuthMode = data[0] & 8 ? AKM_WPAPSK : AKM_WPA2PSK;
    entry->EntryType = message % 2 ? ENTRY_TYPE_REPEATER_CLI : ENTRY_TYPE_STA_CLIENT;

    if (message == 0) {
        std::vector<u8> element(input.begin(), input.end());
        if (element.size() < 2)
            return 0;
        element.resize(std::min<std::size_t>(element.size(), 257));
        element[1] = u8(element.size() - 2);
        SEC_CONFIG bss{};
        bss.AuthMode = AKM_WPAPSKWPA2PSK;
        bss.PairwiseCipher = CIPHER_TKIPCCMP128;
        bss.GroupCipher = CIPHER_TKIP;
        bss.PmfCfg.MFPC = 1;
        WPAValidateRSNIE(&bss, &sec, element.data(), u32(element.size()));
        WpaShowAllsuite(element.data(), u32(element.size()));
    } else if (data[0] & 16) {
        std::vector<u8> packet(input.begin(), input.end());
        WpaMessageSanity(pAd, packet, message, &sec, entry.get());
    } else {
        std::vector<u8> packet =
            build_eapol_key_frame(input.first(std::min<std::size_t>(input.size(), 240)), data[0] & 32);
        WpaMessageSanity(pAd, packet, message, &sec, entry.get());
    }
    return 0;
}
