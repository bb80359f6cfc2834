// Fuzzes what a broken firmware may put on both receive rings: any bytes of any length, also while a command waits for
// its reply. An input is a sequence of buffers, each with a header of 7 bytes: kind of buffer, length (2 bytes), and
// for an event its number, extended number, sequence number and core. Seeds: events.seeds
#include "board/board.h"

#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include "platform/chip/firmware.h"

static void check(bool sound)
{
    if (!sound)
        __builtin_trap();
}

static std::unique_ptr<Board> open_board()
{
    auto board = std::make_unique<Board>(BoardOptions{.debug = 0});
    check(board->open("vn0") == 0);
    board->kernel.run(100'000);
    return board;
}

static std::vector<u8> build_rx_buffer(const u8 *head, std::span<const u8> content)
{
    if (head[0] & 2) {
        const auto event = chip::buildEventBuffer(
            {.eid = head[3], .ext = head[4], .seq = head[5], .core = head[6] % 2 ? chip::Core::CR4 : chip::Core::N9},
            content);
        return {event.begin(), event.end()};
    }
    std::vector<u8> buffer(content.begin(), content.end());
    if (head[0] & 4 && buffer.size() >= 4) { // the descriptor contains the right length, and any packet type
        buffer[0] = u8(buffer.size());
        buffer[1] = u8(buffer.size() >> 8);
    }
    return buffer;
}

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    constexpr std::size_t HEAD = 7, LONGEST = 1900;
    static Board *const board = open_board().release(); // the board is never destroyed: it ends with the process
    static VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board->kernel.device("vn0"));
    static const kern::Ledger before = board->kernel.ledger();

    std::span<const u8> input(data, size);
    while (input.size() > HEAD) {
        const u8 *head = input.data();
        input = input.subspan(HEAD);
        const std::size_t length = std::min<std::size_t>((head[1] | head[2] << 8) % LONGEST + 1, input.size());
        const std::vector<u8> buffer = build_rx_buffer(head, input.first(length));
        board->chip().sendToHost(head[0] & 1 ? chip::Up::Rx1 : chip::Up::Rx0, buffer, false);
        input = input.subspan(length);
    }
    const FwOp temperature{.ext = EXT_CMD_ID_GET_THERMAL_SENSOR, .flags = 0x07, .expect = 8, .rsp = copy_reply<0, 4>};
    u32 value;
    send_cmd(pAd, "fuzz", temperature, le32(0), &value);
    board->kernel.run(20'000);

    constexpr u64 longest_wait = 10'000'000; // µs: frames to a dozing or vanished station are held no longer than this
    if (board->kernel.ledger().packets != before.packets)
        board->kernel.run(longest_wait);
    check(board->kernel.ledger().packets == before.packets);
    board->kernel.log.clear();
    board->kernel.events.clear();
    board->kernel.takeReceivedFrames("vn0");
    return 0;
}
