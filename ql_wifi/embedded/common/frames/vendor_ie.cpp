#include "ql_wifi/embedded/common/frames/vendor_ie.h"

#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/os/linux/memory.h"

namespace {

constexpr u8 OUI_THIRD_VENDOR[3] = {0x00, 0x90, 0x4C};

enum : u8 { CAP_AGGREGATION = 0x1, CAP_PIGGYBACK = 0x2, CAP_RDG = 0x4, CAP_256QAM_ON_2G = 0x8 };

struct FormerElement {
    u8 id, length, oui[3];
    u8 caps, reserved[3];
};
WIRE_SIZE(FormerElement, 9);

struct Element {
    u8 id, length, oui[3];
    u8 caps, reserved[3];
    u8 vht[26]; // VHT elements that apply to 2.4 GHz
};
WIRE_SIZE(Element, 35);

constexpr u8 kVhtOn2G[26] = {
    0xBF, 0x0C, 0xB1, 0x01, 0xC0, 0x33, 0x2A, 0xFF, 0x92, 0x04, 0x2A, 0xFF, 0x92, 0x04, // VHT Capabilities
    0xC0, 0x05, 0x00, 0x00, 0x00, 0x2A, 0xFF,                                           // VHT Operation
    0xC3, 0x03, 0x01, 0x02, 0x02,                                                       // power envelope
};

bool offers_256qam_on_2g(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return pAd->CommonCfg.GBand256Qam && pAd->chipCap.g_band_vht && wdev->PhyMode & WMODE_GN;
}

void parse_other_vendor_element(std::span<const u8> body, VENDOR_CAP *cap)
{
    constexpr u8 WITH_VHT_CAP = 4; // element type of this vendor; the element contains VHT Capabilities
    cap->ext_vendor_cap |= 0x01;
    const bool has_vht_cap = body.size() == 19 && body[3] == WITH_VHT_CAP && body[5] == IE_VHT_CAP && body[6] == 12;
    if (has_vht_cap && (body[15] & 0xC0) != 0xC0) // the peer can send four streams
        cap->ext_vendor_cap |= 0x10;
}

} // namespace

u32 build_vendor_ie(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 *out)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const u8 qam256 = offers_256qam_on_2g(pAd, wdev) ? CAP_256QAM_ON_2G : 0;

    FormerElement former{.id = IE_VENDOR, .length = sizeof(FormerElement) - 2, .caps = qam256};
    os_move_mem(former.oui, VENDOR_OUI_FORMER, sizeof(former.oui));
    former.caps |= (cfg.bAggregationCapable ? CAP_AGGREGATION : 0) | (cfg.bPiggyBackCapable ? CAP_PIGGYBACK : 0) |
                   (cfg.HtRdg ? CAP_RDG : 0);

    Element element{.id = IE_VENDOR, .length = sizeof(Element) - 2, .caps = qam256};
    os_move_mem(element.oui, VENDOR_OUI, sizeof(element.oui));
    os_move_mem(element.vht, kVhtOn2G, sizeof(element.vht));

    const u32 second = pAd->chipCap.hif_type == HIF_QL ? sizeof(element) : 0;
    return MakeOutgoingFrame(out, {{&former, sizeof(former)}, {&element, second}});
}

void check_vendor_ie(VSMP_ADAPTER *, std::span<const u8> element, VENDOR_CAP *cap)
{
    if (element.size() < 5 || element[1] < 3 || element.size() - 2 < element[1])
        return;
    const std::span<const u8> body = element.subspan(2, element[1]);
    const auto is_from = [body](const u8(&oui)[3]) { return os_equal_mem(body.data(), oui, sizeof(oui)); };

    if (is_from(VENDOR_OUI_FORMER) && body.size() == 7) {
        cap->vn_cap = body[3];
        cap->vn_ie_seen = 1;
    } else if (is_from(VENDOR_OUI) && body.size() >= 7) {
        cap->qlm_cap = body[3];
        cap->qlm_ie_seen = 1;
    } else if (is_from(OUI_THIRD_VENDOR)) {
        parse_other_vendor_element(body, cap);
    }
}
