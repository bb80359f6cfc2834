// Firmware command 0x32: resets, changes and reads entries of the station table (WTBL). The command contains a list of
// elements.
#include "platform/chip/data_path.h"
#include "platform/chip/elements.h"
#include "platform/chip/mac_tables.h"
#include "platform/chip/operations.h"

#include <algorithm>

namespace chip {

namespace {

constexpr std::size_t kHeader = 8, kAnswerHeader = 28;
constexpr u8 kResetAndSet = 1, kSet = 2, kQuery = 3, kResetAll = 4;
enum Tag : u8 { Generic, Receive, HeaderTranslation = 6, SecurityKey, BlockAck, RawWord = 14, Dump };
constexpr u16 kLengths[] = {20, 12, 8, 8, 8, 8, 8, 44, 28, 8, 8, 8, 12, 8, 16, 260, 8};

// A byte of an element, and the field of the WTBL entry that stores the byte. at: offset of the byte in the element.
// word, lowest_bit and bits: position of the field in the entry.
struct Field {
    u8 tag, at;
    u8 word, lowest_bit, bits;
};
constexpr Field kFields[] = {
    {0, 10, 0, 16, 6}, {0, 11, 3, 31, 1}, {0, 13, 5, 19, 1}, {0, 16, 2, 16, 8}, {0, 17, 2, 24, 1}, {0, 19, 2, 3, 1},
    {1, 4, 0, 25, 1},  {1, 5, 0, 22, 1},  {1, 6, 0, 29, 1},  {1, 7, 0, 28, 1},  {2, 4, 2, 29, 1},  {2, 5, 5, 14, 1},
    {2, 6, 3, 24, 3},  {2, 7, 5, 16, 3},  {3, 4, 5, 15, 1},  {3, 5, 5, 22, 1},  {3, 6, 2, 30, 1},  {4, 4, 3, 28, 1},
    {4, 5, 3, 29, 1},  {5, 4, 3, 30, 1},  {6, 4, 5, 21, 1},  {6, 5, 5, 20, 1},  {6, 6, 2, 1, 1},   {7, 5, 0, 26, 1},
    {7, 6, 0, 27, 1},  {7, 7, 2, 4, 4},   {7, 8, 0, 23, 2},  {9, 4, 3, 14, 1},  {9, 5, 3, 15, 1},  {12, 4, 2, 25, 1},
    {12, 5, 2, 26, 1}, {12, 6, 2, 27, 1}, {12, 7, 2, 28, 1}, {12, 9, 2, 8, 8},  {16, 4, 3, 16, 5},
};

struct Entry {
    Firmware &fw;
    MacTables &mac;
    u32 index;
    Station &station;
    Asked::Peer &asked;

    Entry(Firmware &firmware, u32 i)
        : fw(firmware), mac(*firmware.chip.mac), index(i), station(firmware.chip.state.stations[i]),
          asked(firmware.asked.stations[i])
    {
    }

    // Resets the WTBL entry. The station's record, which command 0x25 changes, stays as it is.
    void reset()
    {
        mac.resetWtblEntry(index);
        fw.chip.data->dropStationFrames(index);
        station.known = station.untranslated = false;
        station.unreceived = true;
        station.address = {};
        station.own_mac = 15;
        asked.key = {};
    }

    void setGeneric(const Element &e)
    {
        std::copy_n(e.begin() + 4, 6, station.address.begin());
        mac.setWtblAddress(index, station.address);
        station.own_mac = e.byte(10);
        station.known = station.address != Address{} && !(station.address[0] & 1);
    }

    std::string setKey(const Element &e)
    {
        const u8 length = e.byte(9);
        if (e.byte(4) > 1 || length > 32)
            return formatText("a key of %u bytes, add or remove %u", length, e.byte(4));
        asked.key = {};
        if (e.byte(4) == 1) { // the host removes the key
            mac.setWtblField(index, 2, 4, 4, 0);
            return {};
        }
        asked.key = {.algorithm = e.byte(7), .id = e.byte(8), .length = length};
        std::copy_n(e.begin() + 12, length, asked.key.bytes.begin());
        constexpr u8 kWep40 = 1, kWep104 = 5; // the same WEP key is in many entries, so its packet number is not reset
        if (asked.key.algorithm != kWep40 && asked.key.algorithm != kWep104)
            mac.resetPacketNumber(index);
        return {};
    }

    std::string setBlockAck(const Element &e)
    {
        const u8 tid = e.byte(4);
        if (tid > 7)
            return formatText("an agreement of TID %u", tid);
        if (e.byte(5) != 2) { // the chip is the originator of the block-ack session
            mac.setWtblField(index, 4, 24 + tid, 1, e.byte(10));
            mac.setWtblField(index, 4, 3 * tid, 3, e.byte(11));
        }
        return {};
    }

    // Applies an element to the entry. Returns what is wrong with the element, or an empty text.
    std::string set(const Element &e)
    {
        for (const Field &wtblField : kFields) {
            if (wtblField.tag == e.tag())
                mac.setWtblField(index, wtblField.word, wtblField.lowest_bit, wtblField.bits, e.byte(wtblField.at));
        }
        switch (e.tag()) {
        case Generic:
            setGeneric(e);
            return {};
        case Receive:
            station.unreceived = !e.byte(6) || !e.byte(7);
            return {};
        case HeaderTranslation:
            station.untranslated = e.byte(6) != 0;
            return {};
        case SecurityKey:
            return setKey(e);
        case BlockAck:
            return setBlockAck(e);
        case RawWord:
            if (e.byte(4) != 1 || e.byte(5) >= WTBL_WORDS)
                return formatText("word %u of segment %u", e.byte(5), e.byte(4));
            mac.wtbl(index, e.byte(5)) = (mac.wtbl(index, e.byte(5)) & e.word(8)) | e.word(12);
            return {};
        case Dump:
            return "a dump can only be asked for";
        default:
            return {};
        }
    }

    Block query(const Element &e)
    {
        Block filled = unsetBytes(e.size()).overwriteBytes(0, e.from(0, 4));
        for (const Field &wtblField : kFields) {
            if (wtblField.tag == e.tag())
                filled.byte(wtblField.at, mac.wtblField(index, wtblField.word, wtblField.lowest_bit, wtblField.bits));
        }
        if (e.tag() == Generic)
            filled.overwriteBytes(4, mac.address(index));
        if (e.tag() == RawWord)
            filled.word(12, mac.wtbl(index, e.byte(5)));
        for (u32 word = 0; e.tag() == Dump && word < WTBL_WORDS; word++)
            filled.word(4 + 4 * word, mac.wtbl(index, word));
        return filled;
    }
};

Reply handleStationTableCommand(Firmware &fw, const Command &command)
{
    std::string wrong;
    const auto list = parseElements(command.payload.from(kHeader), command.half(2), kLengths, wrong);
    const u8 index = command.byte(0), operation = command.byte(1);
    if (!wrong.empty())
        return refuseCommand(fw, command, wrong);
    if (index >= WTBL_ENTRIES)
        return refuseCommand(fw, command, formatText("no entry %u", index));
    const bool wants_list = operation == kSet || operation == kQuery;
    if (operation < kResetAndSet || operation > kResetAll || (wants_list && list.empty()) ||
        (operation == kResetAll && !list.empty()))
        return refuseCommand(fw, command, formatText("operation %u with %zu elements", operation, list.size()));

    Entry entry(fw, index);
    if (operation == kQuery) {
        Block answer = unsetBytes(kAnswerHeader);
        for (const Element &element : list)
            answer.append(entry.query(element));
        return own(answer);
    }
    if (operation == kResetAll) {
        for (u32 i = 0; i < WTBL_ENTRIES; i++)
            Entry(fw, i).reset();
        return {};
    }
    if (operation == kResetAndSet)
        entry.reset();
    for (const Element &element : list) {
        if (const std::string why = entry.set(element); !why.empty())
            return refuseCommand(fw, command, why);
    }
    return {};
}

constexpr Operation kRows[] = {{.ext = 0x32, .length = {kHeader, kHeader + 304}, .run = handleStationTableCommand}};

} // namespace

constinit const std::span<const Operation> kStationTable = kRows;

} // namespace chip
