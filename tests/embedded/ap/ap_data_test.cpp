#include "ql_wifi/embedded/ap/ap_data.h"

#include "ql_wifi/os/linux/packet.h"
#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

TEST(TxPacketClassification, EtherTypeAndTosSelectPriorityAndQueue)
{
    BareAdapter card;
    VSMP_ADAPTER *pAd = card.pAd;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[0];
    bss.wdev.wdev_type = WDEV_TYPE_AP;
    bss.wdev.func_dev = &bss;
    bss.wdev.bWmmCapable = 1;
    bss.VLAN_VID = 5;
    pAd->CommonCfg.APEdcaParm[0].Acm[QID_VO] = 1;

    using Bytes = std::vector<u8>;
    const auto ip = [](u8 tos, u8 protocol = 6, u8 from = 0, u8 to = 0) {
        Bytes header = {8, 0, 0x45, tos, 0, 0, 0, 0, 0, 0, 0, protocol, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, from, 0, to};
        return header;
    };
    constexpr u8 ARP_DHCP = 1, EAPOL = 2, IPV4 = 4, VLAN = 0x10, SNAP = 0x20;
    const struct {
        Bytes from_type_on;
        int sent;
        u8 priority, queue, kind, tx_class;
        u16 type;
    } cases[] = {
        {ip(0xA0), TRUE, 5, QID_VI, IPV4, 0, 0x0800},
        // voice needs admission control (`Acm`), and no stream was admitted
        {ip(0xE0), TRUE, 0, QID_BE, IPV4, 0, 0x0800},
        {ip(0x20, 17, 68, 67), TRUE, 1, QID_BK, IPV4 | ARP_DHCP, 2, 0x0800},
        {ip(0x20, 17, 68, 53), TRUE, 1, QID_BK, IPV4, 0, 0x0800},
        {{0x86, 0xDD, 0x68, 0}, TRUE, 4, QID_VI, 0, 0, 0x86DD},
        {{0x08, 0x06}, TRUE, 0, QID_BE, ARP_DHCP, 2, 0x0806},
        {{0x88, 0x8E}, TRUE, 0, QID_BE, EAPOL, 2, 0x888E},
        {{0x81, 0x00, 0x40, 5, 0x88, 0x8E}, TRUE, 2, QID_BK, VLAN | EAPOL, 2, 0x888E},
        {{0x81, 0x00, 0x40, 6, 0x88, 0x8E}, FALSE}, // VLAN ID 6, but the BSS has VLAN ID 5
        {{0x81, 0x00, 0x40}, FALSE},
        {{0, 20, 0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0x8E}, TRUE, 0, QID_BE, SNAP | EAPOL, 2, 0x888E},
        {{0, 20, 0x42, 0x42, 3, 0, 0, 0, 0, 0}, FALSE},
        {{0, 20, 0xAA, 0xAA, 3}, FALSE},
        {{8}, FALSE},
    };
    for (const auto &c : cases) {
        Bytes frame(12, 2);
        frame.insert(frame.end(), c.from_type_on.begin(), c.from_type_on.end());
        NDIS_PACKET *pkt;
        ASSERT_EQ(0, VSMPAllocateNdisPacket(pAd, &pkt, frame.data(), u32(frame.size()), nullptr, 0));
        u8 priority = 99, queue = 99;
        EXPECT_EQ(c.sent, VSMPCheckEtherType(pAd, pkt, nullptr, &bss.wdev, &priority, &queue));
        if (c.sent) {
            const PacketControlBlock &marks = packet_control_block(pkt);
            EXPECT_EQ(c.priority, priority) << std::hex << c.type;
            EXPECT_EQ(c.queue, queue) << std::hex << c.type;
            EXPECT_EQ(c.kind, marks.kind) << std::hex << c.type;
            EXPECT_EQ(c.tx_class, marks.tx_class) << std::hex << c.type;
            EXPECT_EQ(c.type, marks.ether_type[0] | marks.ether_type[1] << 8);
        }
        VSMPFreeNdisPacket(pAd, pkt);
    }
}
