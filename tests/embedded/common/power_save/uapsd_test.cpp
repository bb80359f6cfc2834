#include "ql_wifi/embedded/common/power_save/uapsd.h"

#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

TEST(Uapsd, QosInfoSelectsAccessCategories)
{
    BareAdapter card;
    MAC_TABLE_ENTRY &entry = card.pAd->MacTab.Content[1];
    const struct {
        u8 qos_info, best_effort, voice, all, max_length;
        bool capable;
    } cases[] = {{0x6F, 1, 1, 1, 3, true}, {0x01, 0, 1, 0, 0, true}, {0x00, 0, 0, 0, 0, false}};
    for (const auto &c : cases) {
        UAPSD_AssocParse(card.pAd, &entry, &c.qos_info, TRUE);
        EXPECT_EQ(c.best_effort, entry.ApsdTrigger[QID_BE]);
        EXPECT_EQ(c.voice, entry.ApsdDelivery[QID_VO]);
        EXPECT_EQ(c.all, entry.ApsdAllAC);
        EXPECT_EQ(c.max_length, entry.MaxSPLength);
        EXPECT_EQ(c.capable, (entry.CapFlags & STA_CAP_APSD) != 0);
    }
}
