#include "ql_wifi/embedded/common/frames/vendor_ie.h"

#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

using Bytes = std::vector<u8>;

static Bytes make_vendor_element(u8 length, Bytes body)
{
    body.insert(body.begin(), {221, length});
    return body;
}
static Bytes make_element_with_oui(const u8 (&oui)[3], u8 caps, std::size_t length)
{
    Bytes body{oui[0], oui[1], oui[2], caps};
    body.resize(length);
    return make_vendor_element(u8(length), body);
}
static Bytes make_element_with_vht_cap(u8 tx_map_high)
{
    Bytes body{0x00, 0x90, 0x4C, 4, 0, 191, 12};
    body.resize(19);
    body[15] = tx_map_high;
    return make_vendor_element(19, body);
}

TEST(VendorElement, CapabilitiesAreReadOnlyFromKnownVendors)
{
    const struct {
        const char *what;
        Bytes element;
        std::array<u32, 5> expected; // vn_cap, qlm_cap, ext_vendor_cap, vn_ie_seen, qlm_ie_seen
    } cases[] = {
        {"former maker", make_element_with_oui(VENDOR_OUI_FORMER, 5, 7), {5, 0, 0, 1, 0}},
        {"former maker, other length", make_element_with_oui(VENDOR_OUI_FORMER, 5, 8), {}},
        {"maker", make_element_with_oui(VENDOR_OUI, 8, 33), {0, 8, 0, 0, 1}},
        {"maker, too short", make_element_with_oui(VENDOR_OUI, 8, 6), {}},
        {"third vendor, four streams", make_element_with_vht_cap(0x3F), {0, 0, 0x11}},
        {"third vendor, three streams", make_element_with_vht_cap(0xC0), {0, 0, 0x01}},
        {"third vendor, OUI only", make_vendor_element(3, {0x00, 0x90, 0x4C}), {0, 0, 0x01}},
        {"longer than the frame", make_vendor_element(7, {0x00, 0x90, 0x4C}), {}},
        {"no room for an OUI", make_vendor_element(2, {0x00, 0x90}), {}},
        {"another vendor", make_vendor_element(4, {0x00, 0x50, 0xF2, 1}), {}},
    };
    for (auto &c : cases) {
        const Bytes exact(c.element); // a copy of the exact length: the address sanitizer reports reads behind its end
        VENDOR_CAP cap{};
        check_vendor_ie(nullptr, exact, &cap);
        EXPECT_EQ(c.expected,
                  (std::array<u32, 5>{cap.vn_cap, cap.qlm_cap, cap.ext_vendor_cap, cap.vn_ie_seen, cap.qlm_ie_seen}))
            << c.what;
    }
}

TEST(VendorElement, Qam256IsAnnouncedOnlyWithHt)
{
    BareAdapter bare;
    VSMP_ADAPTER *pAd = bare.pAd;
    pAd->chipCap.hif_type = HIF_QL;
    pAd->chipCap.g_band_vht = 1;
    pAd->CommonCfg.GBand256Qam = pAd->CommonCfg.bAggregationCapable = pAd->CommonCfg.HtRdg = 1;
    WDEV wdev{};
    for (const auto &[phy_mode, qam256] : {std::pair{WMODE_GN, 8u}, {WMODE_G, 0u}}) {
        wdev.PhyMode = phy_mode;
        u8 built[44];
        ASSERT_EQ(sizeof(built), build_vendor_ie(pAd, &wdev, built));
        VENDOR_CAP cap{};
        check_vendor_ie(pAd, built, &cap);
        check_vendor_ie(pAd, std::span<const u8>(built).subspan(9), &cap);
        EXPECT_EQ((std::pair{5 | qam256, qam256}), (std::pair{cap.vn_cap, cap.qlm_cap}));
        EXPECT_EQ(44, 9 + 2 + built[10]);
    }
}
