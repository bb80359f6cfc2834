#include "ql_wifi/embedded/security/wpa/wpa_keys.h"

#include "ql_wifi/os/linux/log.h"
#include "tests/fixtures/bytes.h"

#include <gtest/gtest.h>
#include <openssl/hmac.h>

static const u8 *unsignedChars(const char *chars) { return reinterpret_cast<const u8 *>(chars); }

TEST(WpaKeys, PmkMatchesStandardAndInvalidPassphraseIsRefused)
{
    DebugLevel = LOG_OFF;
    const std::string digits = "000102030405060708090A0b0c0d0e0f101112131415161718191a1b1c1d1eFF";
    std::string no_digit = digits;
    no_digit[40] = 'g';
    const struct {
        std::string passphrase, ssid;
        Bytes pmk; // empty: the passphrase is refused, and the caller's buffer stays as it is
    } cases[] = {
        {"password", "IEEE", parseHex("F42C6FC52DF0EBEF9EBB4B90B38A5F902E83FE1B135A70E23AED762E9710A12E")},
        {"ThisIsAPassword", "ThisIsASSID",
         parseHex("0DC0D6EB90555ED6419756B9A15EC3E3209B63DF707DD508D14581F8982721AF")},
        {std::string(32, 'a'), std::string(32, 'Z'),
         parseHex("BECB93866BB8C3832CB777C2F559807C8C59AFCB6EAE734885001300A981CC62")},
        {digits, "any", parseHex(digits)},
        {no_digit, "any", {}},
        {digits + "0", "any", {}},
        {"seven77", "any", {}},
        {"", "any", {}},
        {"long enough", std::string(33, 's'), {}},
    };
    for (const auto &c : cases) {
        Bytes pmk(LEN_PMK, 0x55);
        EXPECT_EQ(!c.pmk.empty(), SetWPAPSKKey(nullptr, c.passphrase.data(), u32(c.passphrase.size()),
                                               unsignedChars(c.ssid.data()), u32(c.ssid.size()), pmk.data()));
        EXPECT_EQ(c.pmk.empty() ? Bytes(LEN_PMK, 0x55) : c.pmk, pmk) << c.passphrase;
    }
    u8 pmk[LEN_PMK];
    EXPECT_EQ(0, WPAPasswordHash(digits.c_str(), unsignedChars("any"), 3, pmk));
}

TEST(WpaKeys, PrfAndKdfWriteOnlyRequestedLength)
{
    const Bytes key(20, 0x0B), want = parseHex("BCD4C650B30B9684951829E0D75F9D54B862175ED9F00606E17D8DA35402FFEE"
                                               "75DF78C3D31E0F889F012120C0862BEB67753E7439AE242EDB8373698356CF5A");
    Bytes out(72, 0xEE);
    PRF(key.data(), 20, "prefix", 6, unsignedChars("Hi There"), 8, out.data(), 64);
    EXPECT_EQ(want + Bytes(8, 0xEE), out);

    out.assign(72, 0xEE);
    KDF(key.data(), 20, "label", 5, unsignedChars("context"), 7, out.data(), 48);
    Bytes expected(64);
    for (u8 block = 0; block < 2; block++) {
        const std::string input = std::string{char(block + 1), 0} + "labelcontext" + std::string{char(0x80), 1};
        HMAC(EVP_sha256(), key.data(), 20, unsignedChars(input.data()), input.size(), expected.data() + 32 * block,
             nullptr);
    }
    std::fill(expected.begin() + 48, expected.end(), 0xEE);
    EXPECT_EQ(expected + Bytes(8, 0xEE), out);
}

TEST(WpaKeys, BothPeersDeriveTheSamePairwiseKey)
{
    const Bytes pmk(32, 1), aa = parseHex("020000000001"), sa = parseHex("02000000000A"),
                            anonce = Bytes(31, 7) + Bytes{9}, snonce = Bytes(31, 7) + Bytes{0xF0};
    for (const auto &[derive, len] : {std::pair(&WpaDerivePTK, LEN_PTK), std::pair(&PMF_DerivePTK, LEN_PTK_SHA256)}) {
        Bytes ours(len), theirs(len), others(len);
        derive(pmk.data(), anonce.data(), aa.data(), snonce.data(), sa.data(), ours.data(), len);
        derive(pmk.data(), snonce.data(), sa.data(), anonce.data(), aa.data(), theirs.data(), len);
        derive(pmk.data(), anonce.data(), aa.data(), anonce.data(), sa.data(), others.data(), len);
        EXPECT_EQ(ours, theirs);
        EXPECT_NE(ours, others);
    }
    // The PRF input contains the lower address, the higher address, the lower nonce and the higher nonce, in this
    // order.
    const Bytes input =
        parseHex("5061697277697365206B657920657870616E73696F6E 00") + aa + sa + anonce + snonce + Bytes{0};
    Bytes ptk(20), want(20);
    HMAC(EVP_sha1(), pmk.data(), 32, input.data(), input.size(), want.data(), nullptr);
    WpaDerivePTK(pmk.data(), snonce.data(), aa.data(), anonce.data(), sa.data(), ptk.data(), 20);
    EXPECT_EQ(want, ptk);

    const Bytes group = parseHex("47726F7570206B657920657870616E73696F6E 00") + aa + anonce + Bytes{0};
    HMAC(EVP_sha1(), pmk.data(), 32, group.data(), group.size(), want.data(), nullptr);
    WpaDeriveGTK(pmk.data(), anonce.data(), aa.data(), ptk.data(), 20);
    EXPECT_EQ(want, ptk);
}
