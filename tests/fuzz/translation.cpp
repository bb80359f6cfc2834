// Fuzzes the MAC address translation of a client link, with frames in both directions and in any order. Each frame has
// a header of 3 bytes, which contains the flags below and the frame's length. Seeds: translation.seeds
#include "board/board.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/address_translation/mat_proto.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

// Flags in the first byte of each frame. DOWN: the client link receives the frame. Otherwise, it sends the frame.
enum : u8 {
    DOWN = 1,
    OF_CLIENT = 2, // the frame belongs to the first repeater client
    SHARED = 4,    // another packet uses the same data; ignored if DOWN is set
    WITH_ROOM = 8,
    LATER = 16, // ten minutes pass before the frame
    DHCP_UNICAST = 32,
};

static constexpr u8 ROOT_OF_CLIENT = 5; // WCID of the repeater client's root access point

static void check(bool sound)
{
    if (!sound)
        __builtin_trap();
}

static std::unique_ptr<Board> create_closed_board()
{
    auto board = std::make_unique<Board>(BoardOptions{.profile = "MACRepeaterEn=1\n", .debug = 0});
    // The interface is down, so that no other part of the driver works while time passes.
    check(board->open("vn0") == 0 && board->close("vn0") == 0);
    return board;
}

static void add_repeater_client(VSMP_ADAPTER *pAd)
{
    REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[0];
    client.CliInUse = client.bValid = TRUE;
    client.RootWcid = ROOT_OF_CLIENT;
    client.wdev = &pAd->ApCfg.MBSSID[0].wdev; // any interface with a network device
    client.FakeMac[0] = client.RealMac[0] = 2;
    client.FakeMac[5] = 0xFA;
    pAd->ReptCliHash[2 ^ 0xFA] = &client;
    MAC_TABLE_ENTRY &root = pAd->MacTab.Content[ROOT_OF_CLIENT];
    root.EntryType = ENTRY_TYPE_REPEATER_CLI;
    root.ReptCliIdx = 0;
}

static void translate_frame(VSMP_ADAPTER *pAd, u8 how, std::span<const u8> frame)
{
    NDIS_PACKET *pkt = kern::packet_alloc(u32(frame.size()) + (how & WITH_ROOM ? 64 : 0));
    std::ranges::copy(frame, packet_put(pkt, u32(frame.size())));
    packet_control_block(pkt).wcid = how & OF_CLIENT ? ROOT_OF_CLIENT : 0;
    NDIS_PACKET *other = how & SHARED && !(how & DOWN) ? kern::packet_clone(pkt) : nullptr;
    if (how & DOWN) {
        MATEngineRxHandle(pAd, pkt);
        check(pkt->len == frame.size() || pkt->len + 10 == frame.size());
    } else if (NDIS_PACKET *copy = MATEngineTxHandle(pAd, pkt, how & OF_CLIENT ? MAT_REPEATER_CLIENT : 0)) {
        check(copy->len == frame.size() || copy->len == frame.size() + 10);
        VSMPFreeNdisPacket(pAd, pkt);
        pkt = copy;
    }
    if (other)
        check(std::equal(frame.begin(), frame.end(), other->data, other->data + other->len));
    VSMPFreeNdisPacket(pAd, pkt);
    VSMPFreeNdisPacket(pAd, other);
}

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    static const auto board = create_closed_board();
    static VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board->kernel.device("vn0"));
    add_repeater_client(pAd);
    MATEngineInit(pAd);

    FrameView rest{{data, size}};
    while (rest.has(3)) {
        const u8 how = rest.byte(0);
        const u32 len = std::min<u32>(rest.get_be16(1), rest.size() - 3);
        rest.consume_bytes(3);
        if (how & LATER)
            board->kernel.run(600'000'000);
        pAd->CommonCfg.DhcpUcEnable = how & DHCP_UNICAST ? 1 : 0;
        translate_frame(pAd, how, rest.consume_bytes(len));
    }
    for (const auto dump : {dumpIPMacTb, dumpIPv6MacTb, dumpSesMacTb, dumpUidMacTb})
        dump(&pAd->MatCfg, -1);
    MATEngineExit(pAd); // frees the translation tables, so that the next input starts with empty ones
    board->kernel.log.clear();
    return 0;
}
