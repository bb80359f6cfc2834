// What a card keeps of its last life.
#include "tests/fixtures/house.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

using Bytes = std::vector<u8>;

struct Topic {
    const char *name;
    std::size_t at, size;
};
template <class T>
Topic topic(VSMP_ADAPTER *pAd, const char *name)
{
    return {name, std::size_t(reinterpret_cast<u8 *>(static_cast<T *>(pAd)) - reinterpret_cast<u8 *>(pAd)), sizeof(T)};
}

struct Lives : House {
    Lives() : House("SSID=ci\nWirelessMode=9\nChannel=6\n") {}

    Bytes open(u64 ms)
    {
        EXPECT_EQ(0, House::open("vn0"));
        wait(ms);
        const u8 *record = reinterpret_cast<const u8 *>(pAd);
        return {record, record + sizeof *pAd};
    }
    void close() { EXPECT_EQ(0, House::close("vn0")); }
};

} // namespace

TEST(FreshStart, NothingThatSomebodySetIsLeftWhenTheCardOpensAgain)
{
    Lives card;
    const Bytes before = card.open(500);
    std::vector<bool> moves(before.size()); // by itself: clocks, counts, what lies where
    for (const u64 ms : {500, 700, 1300, 500}) {
        EXPECT_TRUE(card.station("phone").join("ci"));
        card.close();
        const Bytes now = card.open(ms);
        for (std::size_t i = 0; i < now.size(); i++)
            moves[i] = moves[i] || now[i] != before[i];
    }
    for (const COMMAND_FILE *file : all_commands())
        for (const PRIV_CMD_ENTRY &row : file->set)
            for (const char *value : {"1", "1-1-1", "1:1:1:1:1:1:1"}) {
                const std::string keyword = row.keyword;
                if (!keyword.starts_with("efuse") && keyword != "bufferWriteBack")
                    card.set("vn0", keyword + "=" + value);
            }
    card.close();
    const Bytes after = card.open(500);
    const Topic topics[] = {
#define TOPIC(T) topic<T>(card.pAd, #T)
        TOPIC(AdapterFrame), TOPIC(HostInterface), TOPIC(FastPath), TOPIC(FirmwareChannel), TOPIC(FirmwareSettings), TOPIC(ChipTables), TOPIC(HardwareControl), TOPIC(InterfaceSlots), TOPIC(CommonConfiguration), TOPIC(Channels), TOPIC(ProfileFiles), TOPIC(SpectrumManagement), TOPIC(RadarDetection), TOPIC(BackgroundScan), TOPIC(Airtime), TOPIC(Beamforming), TOPIC(SpectrumCapture), TOPIC(EepromState), TOPIC(MacControl), TOPIC(MacCounters), TOPIC(ReceiveVectors), TOPIC(TxStatusTables), TOPIC(BurstTuning), TOPIC(TimingMeasurement), TOPIC(Measurements), TOPIC(ManagementCore), TOPIC(PowerLimits), TOPIC(CarrierSense), TOPIC(RateAdaptation), TOPIC(Stations), TOPIC(Scanning), TOPIC(BlockAck), TOPIC(AccessPoint), TOPIC(ChannelChoice), TOPIC(ProtectedSetup),
#undef TOPIC
    };
    for (const Topic &topic : topics)
        for (std::size_t i = 0; i < topic.size; i++)
            if (const std::size_t at = topic.at + i; !moves[at] && after[at] != before[at])
                ADD_FAILURE() << topic.name << " byte " << i << ": " << +before[at] << " -> " << +after[at];
}
