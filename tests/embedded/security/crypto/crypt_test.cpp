// Compares the driver's ciphers and hashes with the test vectors of their standards, and with libcrypto.
#include "ql_wifi/embedded/security/crypto/crypt_aes.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"

#include "board/board.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"
#include "tests/fixtures/bytes.h"

#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <random>

namespace {

struct Crypto : testing::Test {
    Crypto() { DebugLevel = LOG_OFF; }

    Bytes randomBytes(std::size_t len)
    {
        Bytes bytes(len);
        for (u8 &byte : bytes)
            byte = u8(dice());
        return bytes;
    }
    std::mt19937 dice{5290};
};

Bytes encrypt_with_libcrypto(const EVP_CIPHER *cipher, const Bytes &key, const u8 *iv, const Bytes &in, bool padding)
{
    Bytes out(in.size() + 32);
    int len = 0, rest = 0;
    EVP_CIPHER_CTX *ctx = EVP_CIPHER_CTX_new();
    EVP_CIPHER_CTX_set_flags(ctx, EVP_CIPHER_CTX_FLAG_WRAP_ALLOW);
    EXPECT_EQ(1, EVP_EncryptInit_ex(ctx, cipher, nullptr, key.data(), iv));
    EVP_CIPHER_CTX_set_padding(ctx, padding);
    EXPECT_EQ(1, EVP_EncryptUpdate(ctx, out.data(), &len, in.data(), int(in.size())));
    EXPECT_EQ(1, EVP_EncryptFinal_ex(ctx, out.data() + len, &rest));
    EVP_CIPHER_CTX_free(ctx);
    out.resize(std::size_t(len + rest));
    return out;
}

const EVP_CIPHER *choose_cipher_by_key_length(std::size_t len, const EVP_CIPHER *a, const EVP_CIPHER *b,
                                              const EVP_CIPHER *c)
{
    return len == 16 ? a : len == 24 ? b : c;
}

} // namespace

TEST_F(Crypto, HashesAndHmacsMatchLibcrypto)
{
    const struct {
        const EVP_MD *md;
        void (*hash)(const void *, u32, u8 *);
        void (*hmac)(const void *, u32, const void *, u32, u8 *, u32);
    } kinds[] = {
        {EVP_md5(), VS_MD5, VS_HMAC_MD5},
        {EVP_sha1(), VS_SHA1, VS_HMAC_SHA1},
        {EVP_sha256(), VS_SHA256, VS_HMAC_SHA256},
    };
    for (const auto &kind : kinds) {
        const std::size_t size = std::size_t(EVP_MD_size(kind.md));
        for (u32 len = 0; len < 200; len++) {
            const Bytes data = randomBytes(len), key = randomBytes(len % 70 * 2);
            Bytes want(size), got(size);
            EVP_Digest(data.data(), len, want.data(), nullptr, kind.md, nullptr);
            kind.hash(data.data(), len, got.data());
            EXPECT_EQ(want, got) << EVP_MD_name(kind.md) << " of " << len;

            HMAC(kind.md, key.data() ? key.data() : want.data(), int(key.size()), data.data(), len, want.data(),
                 nullptr);
            kind.hmac(key.data(), u32(key.size()), data.data(), len, got.data(), 100);
            EXPECT_EQ(want, got) << EVP_MD_name(kind.md) << " of " << len << ", key of " << key.size();
        }
        Bytes part(12, 0xEE), whole(size);
        kind.hmac("key", 3, "text", 4, whole.data(), u32(size));
        kind.hmac("key", 3, "text", 4, part.data(), 10);
        EXPECT_EQ(Bytes(whole.begin(), whole.begin() + 10) + Bytes(2, 0xEE), part);
    }
}

TEST_F(Crypto, AesBlocksMatchStandardVectors)
{
    const Bytes plain = parseHex("00112233445566778899AABBCCDDEEFF");
    const Bytes key = parseHex("000102030405060708090A0B0C0D0E0F101112131415161718191A1B1C1D1E1F");
    const std::pair<u32, Bytes> examples[] = {
        {16, parseHex("69C4E0D86A7B0430D8CDB78070B4C55A")},
        {24, parseHex("DDA97CA4864CDFE06EAF70A0EC0D7191")},
        {32, parseHex("8EA2B7CA516745BFEAFC49904B496089")},
    };
    for (const auto &[key_len, want] : examples) {
        Bytes cipher(16), back(16);
        u32 len = 16;
        VS_AES_Encrypt(plain.data(), 16, key.data(), key_len, cipher.data(), &len);
        EXPECT_EQ(want, cipher);
        VS_AES_Decrypt(cipher.data(), 16, key.data(), key_len, back.data(), &len);
        EXPECT_EQ(plain, back);
    }

    Bytes out(16, 7);
    u32 room = 15;
    VS_AES_Encrypt(plain.data(), 16, key.data(), 16, out.data(), &room);
    VS_AES_Decrypt(plain.data(), 16, key.data(), 16, out.data(), &room);
    EXPECT_EQ(15u, room);
    room = 16;
    VS_AES_Encrypt(plain.data(), 15, key.data(), 16, out.data(), &room);
    VS_AES_Encrypt(plain.data(), 16, key.data(), 17, out.data(), &room);
    VS_AES_Decrypt(plain.data(), 17, key.data(), 16, out.data(), &room);
    EXPECT_EQ(Bytes(16, 7), out);
}

TEST_F(Crypto, CbcPadsWholeBlocksAndRefusesInvalidPadding)
{
    for (u32 len = 0; len < 70; len++) {
        const Bytes key = randomBytes(16 + 8 * (len % 3)), iv = randomBytes(16), plain = randomBytes(len);
        const Bytes want = encrypt_with_libcrypto(
            choose_cipher_by_key_length(key.size(), EVP_aes_128_cbc(), EVP_aes_192_cbc(), EVP_aes_256_cbc()), key,
            iv.data(), plain, true);
        Bytes cipher(len / 16 * 16 + 16);
        u32 room = u32(cipher.size());
        AES_CBC_Encrypt(plain.data(), len, key.data(), u32(key.size()), iv.data(), 16, cipher.data(), &room);
        ASSERT_EQ(want, cipher) << len;

        AES_CBC_Decrypt(cipher.data(), room, key.data(), u32(key.size()), iv.data(), 16, cipher.data(), &room);
        cipher.resize(room);
        ASSERT_EQ(plain, cipher) << len;
    }

    const Bytes key(16, 1), iv(16, 2), text(16, 3);
    const auto refuses = [&](auto operation, const Bytes &in, u32 key_len, u32 iv_len, u32 room) {
        Bytes out(64, 9);
        u32 len = room;
        operation(in.data(), u32(in.size()), key.data(), key_len, iv.data(), iv_len, out.data(), &len);
        return len == room && out == Bytes(64, 9);
    };
    EXPECT_TRUE(refuses(AES_CBC_Encrypt, text, 16, 16, 31));
    EXPECT_TRUE(refuses(AES_CBC_Encrypt, text, 15, 16, 64));
    EXPECT_TRUE(refuses(AES_CBC_Encrypt, text, 16, 12, 64));
    EXPECT_TRUE(refuses(AES_CBC_Decrypt, Bytes(20), 16, 16, 64));
    EXPECT_TRUE(refuses(AES_CBC_Decrypt, {}, 16, 16, 64));
    const Bytes no_padding =
        encrypt_with_libcrypto(EVP_aes_128_cbc(), key, iv.data(), Bytes(15, 4) + Bytes(1, 17), false);
    EXPECT_TRUE(refuses(AES_CBC_Decrypt, no_padding, 16, 16, 64));
    const Bytes sound = encrypt_with_libcrypto(EVP_aes_128_cbc(), key, iv.data(), text, true);
    EXPECT_TRUE(refuses(AES_CBC_Decrypt, sound, 16, 16, 31));
    EXPECT_FALSE(refuses(AES_CBC_Decrypt, sound, 16, 16, 32));
}

TEST_F(Crypto, CmacMatchesLibcryptoForEachLength)
{
    const Bytes key = parseHex("2B7E151628AED2A6ABF7158809CF4F3C");
    Bytes k1(16), k2(16), mac(16);
    u32 room = 16;
    AES_CMAC_GenerateSubKey(key.data(), 16, k1.data(), k2.data());
    EXPECT_EQ(parseHex("FBEED618357133667C85E08F7236A8DE"), k1);
    EXPECT_EQ(parseHex("F7DDAC306AE266CCF90BC11EE46D513B"), k2);
    AES_CMAC(nullptr, 0, key.data(), 16, mac.data(), &room);
    EXPECT_EQ(parseHex("BB1D6929E95937287FA37D129B756746"), mac);

    for (u32 len = 0; len < 70; len++) {
        const Bytes data = randomBytes(len), random_key = randomBytes(16);
        Bytes want(16);
        std::size_t written = 0;
        ASSERT_TRUE(EVP_Q_mac(nullptr, "CMAC", nullptr, "AES-128-CBC", nullptr, random_key.data(), 16, data.data(), len,
                              want.data(), 16, &written));
        AES_CMAC(data.data(), len, random_key.data(), 16, mac.data(), &room);
        EXPECT_EQ(want, mac) << len;
    }
}

TEST_F(Crypto, KeyWrapMatchesLibcryptoAndRefusesAlteredKeys)
{
    for (u32 len = 16; len <= 248; len += 8) {
        const Bytes kek = randomBytes(16 + 8 * (len / 8 % 3)), data = randomBytes(len);
        const Bytes want = encrypt_with_libcrypto(
            choose_cipher_by_key_length(kek.size(), EVP_aes_128_wrap(), EVP_aes_192_wrap(), EVP_aes_256_wrap()), kek,
            nullptr, data, false);
        Bytes wrapped(len + 8), back(len);
        u32 wrapped_len = 0, back_len = 0;
        EXPECT_EQ(0, AES_Key_Wrap(data.data(), len, kek.data(), u32(kek.size()), wrapped.data(), &wrapped_len));
        ASSERT_EQ(want, wrapped) << len;
        EXPECT_EQ(0, AES_Key_Unwrap(wrapped.data(), wrapped_len, kek.data(), u32(kek.size()), back.data(), &back_len));
        EXPECT_EQ(data, back);
        EXPECT_EQ(len, back_len);

        wrapped[dice() % wrapped.size()] ^= 0x10;
        back_len = 0;
        EXPECT_GT(0, AES_Key_Unwrap(wrapped.data(), wrapped_len, kek.data(), u32(kek.size()), back.data(), &back_len));
        EXPECT_EQ(0u, back_len);
        EXPECT_EQ(Bytes(len), back) << "a key that nobody sent";
    }
    u8 out[64];
    u32 len = 0;
    for (const u32 bad : {0, 8, 16, 25})
        EXPECT_GT(0, AES_Key_Unwrap(out, bad, out, 16, out, &len)) << bad;
    EXPECT_EQ(-1, AES_Key_Unwrap(out, 24, out, 20, out, &len));
}

TEST_F(Crypto, CcmMatchesLibcryptoAndRefusesAlteredText)
{
    const Bytes example = parseHex("588C979A61C663D2F066D0C2C0F989806D5F6B61DAC38417E8D12CFDF926E0");
    Bytes plain, key, got(31);
    for (u8 i = 8; i < 0x1F; i++)
        plain.push_back(i);
    for (u8 i = 0xC0; i < 0xD0; i++)
        key.push_back(i);
    u32 room = 31;
    EXPECT_EQ(0, AES_CCM_Encrypt(plain.data(), 23, key.data(), 16, parseHex("00000003020100A0A1A2A3A4A5").data(), 13,
                                 parseHex("0001020304050607").data(), 8, 8, got.data(), &room));
    EXPECT_EQ(example, got);

    for (u32 round = 0; round < 200; round++) {
        const Bytes text = randomBytes(dice() % 80), nonce = randomBytes(7 + dice() % 7),
                    aad = randomBytes(round == 0 ? 0xFF00 : dice() % 40);
        const u32 mac_len = 4 + 2 * (dice() % 7), len = u32(text.size());
        Bytes want(len + mac_len), cipher(len + mac_len), back(len);
        int done;
        EVP_CIPHER_CTX *ctx = EVP_CIPHER_CTX_new();
        EVP_EncryptInit_ex(ctx, EVP_aes_128_ccm(), nullptr, nullptr, nullptr);
        EVP_CIPHER_CTX_ctrl(ctx, EVP_CTRL_AEAD_SET_IVLEN, int(nonce.size()), nullptr);
        EVP_CIPHER_CTX_ctrl(ctx, EVP_CTRL_AEAD_SET_TAG, int(mac_len), nullptr);
        EVP_EncryptInit_ex(ctx, nullptr, nullptr, key.data(), nonce.data());
        EVP_EncryptUpdate(ctx, nullptr, &done, nullptr, int(len));
        if (!aad.empty())
            EVP_EncryptUpdate(ctx, nullptr, &done, aad.data(), int(aad.size()));
        EVP_EncryptUpdate(ctx, want.data(), &done, text.data() ? text.data() : key.data(), int(len));
        EVP_CIPHER_CTX_ctrl(ctx, EVP_CTRL_AEAD_GET_TAG, int(mac_len), want.data() + len);
        EVP_CIPHER_CTX_free(ctx);

        room = u32(cipher.size());
        EXPECT_EQ(0, AES_CCM_Encrypt(text.data(), len, key.data(), 16, nonce.data(), u32(nonce.size()), aad.data(),
                                     u32(aad.size()), mac_len, cipher.data(), &room));
        ASSERT_EQ(want, cipher) << round;
        const auto open = [&] {
            u32 size = len;
            return AES_CCM_Decrypt(cipher.data(), room, key.data(), 16, nonce.data(), u32(nonce.size()), aad.data(),
                                   u32(aad.size()), mac_len, back.data(), &size);
        };
        EXPECT_EQ(0, open());
        EXPECT_EQ(text, back);
        cipher[dice() % cipher.size()] ^= 1;
        EXPECT_EQ(-5, open());
    }

    u8 out[32];
    room = 32;
    EXPECT_EQ(-1, AES_CCM_Encrypt(out, 8, out, 24, out, 13, out, 0, 8, out, &room));
    EXPECT_EQ(-2, AES_CCM_Encrypt(out, 8, out, 16, out, 6, out, 0, 8, out, &room));
    EXPECT_EQ(-3, AES_CCM_Decrypt(out, 8, out, 16, out, 13, out, 0, 5, out, &room));
    EXPECT_EQ(-5, AES_CCM_Decrypt(out, 7, out, 16, out, 13, out, 0, 8, out, &room));
    room = 15;
    EXPECT_EQ(-4, AES_CCM_Encrypt(out, 8, out, 16, out, 13, out, 0, 8, out, &room));
}

TEST_F(Crypto, Rc4TkipKeyWrapAndCrc32MatchStandard)
{
    ARC4_CTX rc4;
    Bytes text = {'P', 'l', 'a', 'i', 'n', 't', 'e', 'x', 't'};
    ARC4_INIT(&rc4, reinterpret_cast<const u8 *>("Key"), 3);
    ARC4_Compute(&rc4, text.data(), 9, text.data());
    EXPECT_EQ(parseHex("BBF316E8D940AF0AD3"), text);

    const Bytes kek = randomBytes(16), iv = randomBytes(16), gtk = randomBytes(32);
    Bytes wrapped(32), back(32), stream(256 + 32);
    TKIP_GTK_KEY_WRAP(kek.data(), iv.data(), gtk.data(), 32, wrapped.data());
    TKIP_GTK_KEY_UNWRAP(kek.data(), iv.data(), wrapped.data(), 32, back.data());
    EXPECT_EQ(gtk, back);
    ARC4_INIT(&rc4, (iv + kek).data(), 32);
    ARC4_Compute(&rc4, stream.data(), u32(stream.size()), stream.data());
    for (u32 i = 0; i < 32; i++)
        EXPECT_EQ(gtk[i] ^ stream[256 + i], wrapped[i]) << i;

    EXPECT_EQ(0xCBF43926, ~VSMP_CALC_FCS32(0xFFFFFFFF, reinterpret_cast<const u8 *>("123456789"), 9));
}

TEST_F(Crypto, WepDecryptionRefusesAlteredAndShortFrames)
{
    const Bytes iv = {1, 2, 3};
    for (const u8 key_len : {5, 13, 16}) {
        SEC_WEP_KEY key = {.KeyLen = key_len};
        std::fill_n(key.Key, key_len, u8(0x40 + key_len));
        const Bytes payload = randomBytes(key_len * 7);
        Bytes frame(4 + payload.size() + 4);
        u32 len = u32(frame.size());
        VSMPConstructWEPIVHdr(2, iv.data(), frame.data());
        EXPECT_EQ(0x80, frame[3]);
        std::copy(payload.begin(), payload.end(), frame.begin() + 4);
        EXPECT_TRUE(VSMPSoftEncryptWEP(iv.data(), &key, frame.data() + 4, u32(payload.size())));

        Bytes forged = frame;
        forged[10] ^= 1;
        EXPECT_FALSE(VSMPSoftDecryptWEP(&key, forged.data(), &len));
        EXPECT_TRUE(VSMPSoftDecryptWEP(&key, frame.data(), &len));
        frame.resize(len);
        EXPECT_EQ(payload, frame);
    }

    SEC_WEP_KEY key = {.Key = {1, 2, 3, 4, 5}, .KeyLen = 5}, none = {};
    u8 frame[8] = {1, 2, 3};
    u32 len = 8;
    EXPECT_TRUE(VSMPSoftEncryptWEP(frame, &key, frame + 4, 0));
    EXPECT_FALSE(VSMPSoftDecryptWEP(&none, frame, &len));
    EXPECT_TRUE(VSMPSoftDecryptWEP(&key, frame, &len));
    EXPECT_EQ(0u, len);
    len = 7;
    EXPECT_FALSE(VSMPSoftDecryptWEP(&key, frame, &len));
    EXPECT_FALSE(VSMPSoftEncryptWEP(frame, &none, frame + 4, 0));
}

TEST_F(Crypto, MichaelMatchesStandardVectors)
{
    // The MIC of each text is the key for the next text.
    const std::pair<const char *, Bytes> chain[] = {
        {"", parseHex("82925C1CA1D130B8")},     {"M", parseHex("434721CA40639B3F")},
        {"Mi", parseHex("E8F9BECAE97E5D29")},   {"Mic", parseHex("90038FC6CF13C1DB")},
        {"Mich", parseHex("D55E100510128986")}, {"Michael", parseHex("0A942B124ECAA546")},
    };
    Bytes key(8);
    for (const auto &[text, want] : chain) {
        MIC_ENGINE mic;
        VSMPTkipSetMICKey(&mic, key.data());
        VSMPTkipAppend(&mic, reinterpret_cast<const u8 *>(text), u32(std::string_view(text).size()));
        VSMPTkipGetMIC(&mic);
        key.assign(mic.MIC, mic.MIC + 8);
        EXPECT_EQ(want, key) << text;
    }
}

// A station computes the TKIP MIC over the destination address, the source address, the priority and the MSDU. The MSDU
// begins with the LLC/SNAP header, if there is one.
TEST_F(Crypto, TkipMicOfPacketIsValidAtReceiver)
{
    Board board;
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    const Bytes key = randomBytes(8), da = parseHex("02AA00000001"), sa = parseHex("02BB00000002"),
                station = parseHex("02CC00000003");
    const Bytes payload = randomBytes(51), snap = parseHex("AAAA03000000"), tag = parseHex("81000005");
    const Bytes proxy = parseHex("02EE00000005");
    std::copy(station.begin(), station.end(), pAd->MacTab.Content[3].Addr);
    std::copy(proxy.begin(), proxy.end(), pAd->MacTab.Content[4].ProxyAddr);
    pAd->MacTab.Content[4].IsReptCli = TRUE;
    WDEV link = {.wdev_type = WDEV_TYPE_APCLI, .if_addr = {2, 0xDD, 0, 0, 0, 4}}, *const slot = pAd->wdev_list[17];
    pAd->wdev_list[17] = &link;

    const struct {
        Bytes to, seen_to, seen_from;
        u8 wcid, wdev_idx;
        bool tagged, bare, keeps_tag = false;
    } cases[] = {
        {da, da, sa, 3, 0, false, false},
        {da, da, sa, 3, 0, true, false},
        {da, da, sa, 3, 0, true, false, true},
        {da, da, sa, 3, 0, false, true},
        {parseHex("FFFFFFFFFFFF"), parseHex("FFFFFFFFFFFF"), sa, 0, 0, false, false},
        {parseHex("01005E000001"), station, sa, 3, 0, false, false},
        {da, da, parseHex("02DD00000004"), 3, 17, false, false},
        {da, da, proxy, 4, 17, false, false},
    };
    for (const auto &c : cases) {
        const Bytes type = parseHex("0800"), header = c.to + sa + (c.tagged ? tag : Bytes{}) + type;
        NDIS_PACKET *pkt = nullptr;
        ASSERT_EQ(0, VSMPAllocateNdisPacket(pAd, &pkt, header.data(), u32(header.size()), payload.data(),
                                            u32(payload.size())));
        packet_control_block(pkt).wcid = c.wcid;
        packet_control_block(pkt).user_priority = 5;
        if (c.tagged && !c.keeps_tag)
            packet_control_block(pkt).kind = PKT_KIND_VLAN;
        const MIC_ENGINE mic = VSMPCalculateMICValue(pAd, pkt, c.bare ? nullptr : snap.data(), key.data(), c.wdev_idx);
        VSMPFreeNdisPacket(pAd, pkt);

        const Bytes msdu = c.bare ? payload : snap + (c.keeps_tag ? tag : Bytes{}) + type + payload;
        Bytes received = msdu + Bytes(mic.MIC, mic.MIC + 8);
        const auto fits = [&](u8 priority) {
            return VSMPTkipCompareMICValue(pAd, received.data(), c.seen_to.data(), c.seen_from.data(), key.data(),
                                           priority, u32(msdu.size()));
        };
        EXPECT_TRUE(fits(5));
        EXPECT_FALSE(fits(4));
        received[9] ^= 1;
        EXPECT_FALSE(fits(5));
    }
    pAd->wdev_list[17] = slot;
}
