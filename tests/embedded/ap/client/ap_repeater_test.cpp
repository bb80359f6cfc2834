#include "ql_wifi/embedded/ap/client/ap_repeater.h"

#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_omac.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/rxd.h"
#include "tests/fixtures/radio.h"

#include <gtest/gtest.h>

using Addr = std::array<u8, 6>;

static Addr hostAddress(u8 number, u8 oui = 0x10) { return {oui, 0x22, 0x33, 0x44, 0x55, number}; }

// A connected client link with the repeater function. Its messages stay in the queue of the management task, where the
// tests read them.
struct RepeaterClientTable : testing::Test {
    // ROOT: WCID of the link's root access point. FIRST_CLIENT_WCID: WCID that markClientConnected gives to client 0
    static constexpr u8 ROOT = 100, FIRST_CLIENT_WCID = 20;
    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[0];

    RepeaterClientTable()
    {
        HcAcquireRadioForWdev(pAd, &link.wdev);
        link.DevCreated = link.bValid = TRUE;
        for (APCLI_ENTRY &each : pAd->ApCfg.ApCliTab) {
            each.pAd = pAd;
            each.wdev.func_dev = &each;
        }
        link.RootWcid = ROOT;
        const Addr own{0x0E, 0, 0, 0x44, 0x55, 0xEE};
        std::ranges::copy(own, link.wdev.if_addr);
        pAd->MacTab.tr_entry[ROOT].PortSecured = PORT_SECURED;
        pAd->archOps.archInsertRepeaterEntry = [](VSMP_ADAPTER *, u8, const u8 *) { return STATUS_OK; };
        pAd->archOps.archRemoveRepeaterEntry = [](VSMP_ADAPTER *, u8) { return STATUS_OK; };
        ignore_failure(multi_inf_adapt_reg(pAd));
        CliLinkMapInit(pAd);
        RepeaterCtrlInit(pAd);
    }
    ~RepeaterClientTable()
    {
        if (pAd->ApCfg.RepeaterEnable)
            RepeaterCtrlExit(pAd);
        HcReleaseRadioForWdev(pAd, &link.wdev);
        clear_card_list();
    }

    int checkTxPacketFrom(const Addr &from, u8 *wcid = nullptr)
    {
        u8 frame[14] = {2, 0, 0, 0, 0, 0xFF}, ignored;
        std::ranges::copy(from, frame + 6);
        NDIS_PACKET *pkt = nullptr;
        ignore_failure(VSMPAllocateNdisPacket(pAd, &pkt, frame, sizeof frame, nullptr, 0));
        BhOff pmf_mode;
        const int result = ReptTxPktCheckHandler(pAd, &link.wdev, pkt, wcid ? wcid : &ignored);
        VSMPFreeNdisPacket(pAd, pkt);
        return result;
    }
    REPT_CLI_ENTRY *findClient(const Addr &who) { return VSMPLookupRepeaterCliEntry(pAd, TRUE, who.data(), TRUE); }
    REPT_CLI_ENTRY *createClient(const Addr &who)
    {
        checkTxPacketFrom(who);
        radio.runAndTakeRecordLog();
        return findClient(who);
    }
    static void markClientConnected(REPT_CLI_ENTRY *client)
    {
        client->bValid = TRUE;
        client->RootWcid = u8(FIRST_CLIENT_WCID + client->CliIdx);
    }
    void removeClient(REPT_CLI_ENTRY *client)
    {
        queue_repeater_client_removal(pAd, client);
        queue_repeater_client_removal(pAd, client);
        radio.runAndTakeRecordLog();
    }
    // Returns the client in the last message of the queue, which must be a request to connect a repeater client.
    APCLI_RESULT requestedClient()
    {
        const MLME_QUEUE &queue = pAd->Mlme.Queue;
        const MLME_QUEUE_ELEM &last = queue.Entry[(queue.Tail + MLME_QUEUE_DEPTH - 1) % MLME_QUEUE_DEPTH];
        EXPECT_EQ(u32(APCLI_CTRL_STATE_MACHINE), last.Machine);
        EXPECT_EQ(u32(APCLI_CTRL_MSG_REPT_CONNECT_REQ), last.MsgType);
        APCLI_RESULT result;
        os_move_mem(&result, last.Msg, sizeof result);
        return result;
    }
};

TEST_F(RepeaterClientTable, HostAboveTheClientLimitUsesTheLink)
{
    EXPECT_EQ(REPT_TX_DROP, checkTxPacketFrom(hostAddress(0)));
    EXPECT_EQ(REPT_TX_DROP, checkTxPacketFrom(hostAddress(0)));
    EXPECT_EQ(2u, pAd->ReptInsertPending[0]);
    radio.runAndTakeRecordLog();
    EXPECT_EQ(0u, pAd->ReptInsertPending[0]);
    EXPECT_EQ(1, pAd->ApCfg.ReptCliCount) << "two packets, and one station";
    EXPECT_EQ(0, requestedClient().CliIdx);
    EXPECT_EQ(REPT_TX_DROP, checkTxPacketFrom(hostAddress(0)));
    EXPECT_EQ(0u, pAd->ReptInsertPending[0]) << "its client is on its way";

    for (u8 i = 0; i < 32; i++)
        markClientConnected(createClient(hostAddress(i)));
    u8 wcid = 0;
    for (u8 i = 0; i < 32; i++) {
        EXPECT_EQ(REPT_TX_CLIENT, checkTxPacketFrom(hostAddress(i), &wcid));
        EXPECT_EQ(FIRST_CLIENT_WCID + i, wcid);
        const REPT_CLI_ENTRY *client = findClient(hostAddress(i));
        EXPECT_EQ(client, VSMPLookupRepeaterCliEntry(pAd, FALSE, client->FakeMac, FALSE));
        EXPECT_EQ(client, find_repeater_client_by_omac_index(pAd, 0x20 + i, client->FakeMac));
        EXPECT_EQ(client, find_repeater_client_by_omac_index(pAd, RXD_BSS_NONE, client->FakeMac));
    }
    EXPECT_EQ(REPT_TX_LINK, checkTxPacketFrom(hostAddress(32)));
    EXPECT_EQ(REPT_TX_LINK, checkTxPacketFrom({1, 0, 0x5E, 0, 0, 1}));

    // A new client gets the first free slot n, and index 32 + n among the chip's own MAC addresses.
    for (const u8 gone : {7, 3})
        removeClient(findClient(hostAddress(gone)));
    EXPECT_EQ(30, pAd->ApCfg.ReptCliCount);
    for (const u8 place : {3, 7}) {
        const REPT_CLI_ENTRY *client = createClient(hostAddress(u8(100 + place)));
        ASSERT_TRUE(client);
        EXPECT_EQ(place, client->CliIdx);
        const MAC_TABLE_ENTRY root{.wdev = &link.wdev, .ReptCliIdx = place};
        EXPECT_EQ(0x20 + place, HcGetRepeaterOmac(pAd, &root));
    }
}

TEST_F(RepeaterClientTable, ClientAddressesAreUnique)
{
    const Addr card{0x00, 0, 0, 0x44, 0x55, 0xEE}, bss{0x0E, 0, 0, 0x44, 0x55, 9},
        by_vendor{0x02, 0x51, 0x4C, 0x44, 0x55, 8};
    std::ranges::copy(bss, pAd->ApCfg.MBSSID[3].wdev.bssid);
    std::ranges::copy(by_vendor, pAd->ApCfg.MBSSID[4].wdev.bssid);
    const auto name = [&](const Addr &who) {
        const REPT_CLI_ENTRY *client = createClient(who);
        Addr addr{};
        if (client)
            std::copy_n(client->FakeMac, 6, addr.begin());
        return addr;
    };
    EXPECT_EQ((Addr{0x0E, 0, 0, 0x44, 0x55, 1}), name(hostAddress(1)));
    // the repeater clients of these hosts would get the address of the link, of a BSS or of another client
    for (const Addr &who : {card, hostAddress(9), hostAddress(1, 0x20)}) {
        EXPECT_EQ(Addr{}, name(who));
        EXPECT_EQ(REPT_TX_LINK, checkTxPacketFrom(who)) << "its packets go all the same";
    }
    pAd->ApCfg.MACRepeaterOuiMode = 1;
    EXPECT_EQ(hostAddress(2), name(hostAddress(2)));
    pAd->ApCfg.MACRepeaterOuiMode = 2;
    EXPECT_EQ((Addr{0x02, 0x51, 0x4C, 0x44, 0x55, 3}), name(hostAddress(3)));
    EXPECT_EQ(0x06, name({0x02, 0x51, 0x4C, 0, 0, 1})[0]) << "it has this OUI itself";
    EXPECT_EQ(0x06, name(hostAddress(8))[0]) << "a BSS has that address";
}

TEST_F(RepeaterClientTable, ClientNeedsAConnectedLinkAndAnAllowedHost)
{
    InsertIgnoreAsRepeaterEntryTable(pAd, hostAddress(1).data());
    EXPECT_EQ(REPT_TX_LINK, checkTxPacketFrom(hostAddress(1)));
    RepeaterRemoveIngoreEntry(pAd, 0, hostAddress(1).data());
    EXPECT_EQ(REPT_TX_DROP, checkTxPacketFrom(hostAddress(1)));
    link.bValid = FALSE;
    radio.runAndTakeRecordLog();
    EXPECT_EQ(0, pAd->ApCfg.ReptCliCount) << "the link fell while the request was on its way";
    link.bValid = TRUE;

    pAd->MacTab.tr_entry[ROOT].PortSecured = PORT_NOT_SECURED;
    EXPECT_EQ(REPT_TX_LINK, checkTxPacketFrom(hostAddress(1)));
    pAd->MacTab.tr_entry[ROOT].PortSecured = PORT_SECURED;

    // An associated station gets a repeater client only over the link of its BSS, here over the second link.
    HcAcquireRadioForWdev(pAd, radio.wdev(0));
    MAC_TABLE_ENTRY *phone = radio.addConnectedStation(radio.wdev(0));
    ASSERT_TRUE(phone);
    const Addr who = hostAddress(5);
    std::ranges::copy(who, phone->Addr);
    pAd->MacTab.Hash[u8(who[0] ^ who[1] ^ who[2] ^ who[3] ^ who[4] ^ who[5])] = phone;
    u8 &port = pAd->MacTab.tr_entry[phone->wcid].PortSecured;
    port = PORT_SECURED;
    UpdateMbssCliLinkMap(pAd, 0, &pAd->ApCfg.ApCliTab[1].wdev, radio.wdev(0));
    EXPECT_EQ(REPT_TX_LINK, checkTxPacketFrom(who));
    // The station's port is closed, so the station can't have sent the packet. The packet came by cable, from a host
    // with the same address. This host gets a repeater client.
    port = PORT_NOT_SECURED;
    EXPECT_TRUE(createClient(who));
    radio.removeConnectedStation(phone);
}

TEST_F(RepeaterClientTable, FailedAllocationLeavesNoClient)
{
    RepeaterCtrlExit(pAd);
    for (const u32 failed : {1, 2}) {
        radio.board.kernel.faults.allocation = failed;
        RepeaterCtrlInit(pAd);
        EXPECT_FALSE(pAd->ApCfg.RepeaterEnable);
    }
    RepeaterCtrlInit(pAd);
    EXPECT_TRUE(pAd->ApCfg.RepeaterEnable);

    const auto before = radio.board.kernel.ledger();
    for (u32 failed = 1; failed < 5; failed++) { // each allocation for a new client fails once
        radio.board.kernel.faults.allocation = failed;
        VSMPInsertRepeaterEntry(pAd, &link.wdev, hostAddress(1).data());
        radio.board.kernel.faults.allocation = 0;
        if (findClient(hostAddress(1)))
            break;
        EXPECT_EQ(0, pAd->ApCfg.ReptCliCount) << failed;
        EXPECT_TRUE(before == radio.board.kernel.ledger()) << failed;
    }
    EXPECT_TRUE(findClient(hostAddress(1)));
}

// A client whose port is still closed five seconds after its creation is removed. If the client has begun to associate,
// the driver first disconnects it.
TEST_F(RepeaterClientTable, ClientThatNeverConnectsIsRemoved)
{
    REPT_CLI_ENTRY *idle = createClient(hostAddress(1)), *secured = createClient(hostAddress(2)),
                   *stuck = createClient(hostAddress(3));
    markClientConnected(secured);
    pAd->MacTab.tr_entry[secured->RootWcid].PortSecured = PORT_SECURED;
    stuck->CtrlState = APCLI_LINK_ASSOCIATING;
    radio.board.kernel.run(4'900'000);
    RepeaterLinkMonitor(pAd);
    radio.runAndTakeRecordLog();
    EXPECT_EQ(3, pAd->ApCfg.ReptCliCount);
    radio.board.kernel.run(200'000);
    RepeaterLinkMonitor(pAd);
    radio.runAndTakeRecordLog();
    EXPECT_FALSE(idle->CliInUse);
    EXPECT_TRUE(secured->CliInUse);
    EXPECT_EQ(0u, secured->DownSubReason);
    EXPECT_EQ(u32(APCLI_DISCONNECT_SUB_REPT_CONNECT_TOO_LONG), stuck->DownSubReason);
}
