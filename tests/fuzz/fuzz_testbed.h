// Common parts of the fuzz targets that send frames: an access point with several networks, and stations in them.
//
// A testbed is used for many inputs. To make a fault reproducible, all steps since the testbed's start are written to
// the file "story-PID" beside the files of the fuzzer. The file remains only after a fault, and is an input like any
// other. With QL_LOG=3 in the environment, the driver's log is printed.
#pragma once

#include "board/board.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include "platform/air/access_point.h"
#include "platform/air/passphrase.h"
#include "platform/air/wep.h"
#include "platform/chip/data_path.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <source_location>
#include <unistd.h>

inline void check(bool sound, std::source_location where = std::source_location::current())
{
    if (sound)
        return;
    std::fprintf(stderr, "%s:%u: is not so\n", where.file_name(), where.line());
    __builtin_trap();
}

// An input is a sequence of steps. Each step consists of this header and its content. The comments on the fields are
// about steps that send a frame. Other steps use the fields differently.
struct FuzzStep {
    u8 who, where; // who: index of the sender; where: flags that choose network and receiver
    u8 wait;       // index into kWaits: how long the board runs after the step
    u8 kind, flags, sequence[2];
    u8 length[2];
};
constexpr u64 kWaits[] = {0, 1, 1, 20, 20, 250, 1100, 6000}; // ms
constexpr std::size_t kLongest = 2300;

// A board, its radio medium, and a device that sends the frames of the input.
class FuzzTestbed {
  public:
    FuzzTestbed(const std::string &profile, std::vector<std::string> its_devices)
        : board(
              {.profile = profile, .debug = level ? std::atoi(level) : 0, .console = level ? printToStderr : nullptr}),
          devices(std::move(its_devices))
    {
        // The input's frames have the addresses of other stations, which the watcher would report.
        air.watcher.watches = false;
        board.chip().attachToMedium(air);
        board.chip().data->onAir = [](const chip::Sent &, std::span<const u8>) {};
        for (const std::string &device : devices)
            check(board.open(device) == 0);
    }

    air::Address bssidOf(u32 which) const
    {
        air::Address address;
        std::copy_n(pAd->ApCfg.MBSSID[which].wdev.bssid, address.size(), address.begin());
        return address;
    }
    MAC_TABLE_ENTRY *entryOf(const air::Station &station) const
    {
        return MacTableLookup(pAd, station.address().data());
    }
    bool isAuthorized(const air::Station &station) const
    {
        const MAC_TABLE_ENTRY *entry = entryOf(station);
        return station.joined() && entry && pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_SECURED;
    }

    // Repeats the attempt to join for a while. The access point may be scanning other channels, or may refuse all
    // stations for a minute after MIC failures.
    void connectStation(air::Station &station, const std::string &network)
    {
        // After join() has succeeded, the last message of the handshake may still be on its way to the access point.
        for (u32 i = 0; i < 90 && !isAuthorized(station); i++)
            board.kernel.run(station.join(network) ? 20'000 : 1'000'000);
        check(isAuthorized(station));
    }

    // Lets time pass, and discards logs, events and received frames.
    void wait(u8 how)
    {
        board.kernel.run(1000 * kWaits[how % std::size(kWaits)] + 200);
        board.kernel.log.clear();
        board.kernel.events.clear();
        for (const std::string &device : devices)
            board.kernel.takeReceivedFrames(device);
    }

    static inline const char *const level = std::getenv("QL_LOG");
    static void printToStderr(std::string_view piece) { std::fwrite(piece.data(), 1, piece.size(), stderr); }
    air::Medium air;
    Board board;
    const std::vector<std::string> devices;
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    air::Station foreign_sta{air, "stranger", {2, 0, 0, 0, 0, 9}};
};

// An open network and one with WEP on 2.4 GHz, and one with WPA2 and protected management frames on 5 GHz. Each network
// has a station. A fourth station, "half", never completes its WPA2 handshake.
class FuzzNetworks : public FuzzTestbed {
  public:
    explicit FuzzNetworks(const std::string &more = "")
        : FuzzTestbed(
              more + "BssidNum=3\nDBDC_MODE=1\nWirelessMode=9;14;9\nChannel=6;36\nSSID1=open\nSSID2=safe\nSSID3=old\n"
                     "AuthMode=OPEN;WPA2PSK;SHARED\nEncrypType=NONE;AES;WEP\nWPAPSK2=open sesame\nPMFMFPC=0;1;0\n"
                     "Key1Type=0;0;1\nKey1Str3=abcde\nDefaultKeyID=1;1;1\n"
                     "IEEE80211H=1\nHT_BSSCoexistence=1\nHT_BW=1\n",
              {"vn0", "vn1", "vn2"})
    {
        old.behaviour.wep_key = {'a', 'b', 'c', 'd', 'e'};
        old.behaviour.wep_shared = true;
        sta.supplicant = std::make_unique<air::Passphrase>("open sesame");
        auto silent = std::make_unique<air::Passphrase>("open sesame");
        silent->quirks.silent_from = 1;
        half.supplicant = std::move(silent);
        restoreConnections();
    }

    // Lets stations that have lost their association join again, so that each step finds the same state.
    void restoreConnections()
    {
        for (air::Station *station : {&friendly, &sta, &half, &old}) {
            station->managementFrames.clear();
            station->takeReceivedFrames();
            if (station->joined()) // otherwise the access point may remove the station as idle
                station->sendMessage(air::BROADCAST_ADDRESS, "here");
        }
        connectStation(friendly, "open");
        connectStation(old, "old");
        connectStation(sta, "safe");
        if (!entryOf(half) && half.state() != air::Station::State::Seeking)
            half.startJoin("safe");
    }

    // Sends a frame as the step describes it, with any sender address. "content" is what follows the header. The header
    // has 24 bytes. In a control frame, it has 16 bytes and ends with the second address.
    void send(const FuzzStep &step, std::span<const u8> content)
    {
        const bool safe = step.where & 1;
        const air::Address own = bssidOf(step.where & 0x40 ? 2 : safe), other = bssidOf(!safe);
        const air::Address senders[16] = {
            friendly.address(),
            sta.address(),
            half.address(),
            foreign_sta.address(),
            foreign,
            own,
            air::BROADCAST_ADDRESS,
            other,
            old.address(),
            sta.address(),
            old.address(),
            half.address(),
            foreign,
            own,
            air::BROADCAST_ADDRESS,
            other,
        };
        const air::Address thirds[8] = {
            own,     air::BROADCAST_ADDRESS, other,         {1, 0, 0x5E, 1, 2, 3}, {0x33, 0x33, 0, 1, 2, 3},
            foreign, friendly.address(),     sta.address(),
        };
        const bool by_key = step.who % 16 == SENDER_GUEST_PROTECTED, by_wep = step.who % 16 == SENDER_OLD_PROTECTED;
        air::Frame frame{.bytes = {step.kind, step.flags, 0, 0},
                         .channel = safe ? sta.channel() : friendly.channel(),
                         .broken = (step.who & 0xF0) == 0xF0};
        air::add(frame.bytes, step.where & 2 ? air::BROADCAST_ADDRESS : own);
        air::add(frame.bytes, senders[step.who % 16]);
        if ((step.kind & 0xC) != 4) {
            air::add(frame.bytes, thirds[step.where >> 2 & 7]);
            air::add(frame.bytes, step.sequence);
        }
        // The driver itself decrypts message 3 of a shared-key authentication, so its content must really be encrypted.
        if (by_wep && step.kind == air::AUTHENTICATION && step.flags & air::PROTECTED)
            air::add(frame.bytes, air::wepEncrypt(content, old.behaviour.wep_key, 0, {1, 2, 3}));
        else
            air::add(frame.bytes, content);
        if (step.where & 0x80) // cuts the frame off within its header
            frame.bytes.resize(std::min<std::size_t>(frame.bytes.size(), 10 + step.length[0] % 16));
        if (by_key || by_wep)
            frame.key = by_key ? sta.pairwise : old.pairwise;
        air.send(foreign_sta, std::move(frame));
    }
    // Values of FuzzStep::who: "guest" or "old" is the sender, and the frame is protected with the sender's key.
    enum : u8 { SENDER_GUEST_PROTECTED = 9, SENDER_OLD_PROTECTED = 10 };
    static bool isSentByGuest(const FuzzStep &step) { return step.who % 16 == SENDER_GUEST_PROTECTED; }

    air::Station friendly{air, "friend", {2, 0, 0, 0, 0, 1}}, sta{air, "guest", {2, 0, 0, 0, 0, 2}},
        half{air, "half", {2, 0, 0, 0, 0, 3}}, old{air, "old", {2, 0, 0, 0, 0, 4}};
    static constexpr air::Address foreign{2, 0, 0, 0, 0, 5};
    u64 away_until = 0; // µs: end of the time in which the access point may be scanning other channels
};

class InputLog {
  public:
    // Puts the file into the folder of the argument "-artifact_prefix". Without this argument, the program only repeats
    // an older input, and writes no file.
    void setPathFromArguments(int argc, char **argv)
    {
        for (int i = 1; i < argc; i++)
            if (const std::string argument = argv[i]; argument.starts_with("-artifact_prefix="))
                path = argument.substr(argument.find('=') + 1) + "story-" + std::to_string(getpid());
    }
    ~InputLog()
    {
        if (!path.empty())
            std::remove(path.c_str());
    }
    void restartFile()
    {
        if (file)
            std::fclose(file);
        file = path.empty() ? nullptr : std::fopen(path.c_str(), "wb");
    }
    void appendToFile(std::span<const u8> step)
    {
        if (!file)
            return;
        std::fwrite(step.data(), 1, step.size(), file);
        std::fflush(file);
    }

  private:
    std::string path;
    std::FILE *file = nullptr;
};
inline InputLog input_log;

// Runs each step of an input on a testbed. After `steps_per_testbed` steps, a new testbed replaces the old one, whose
// destructor finds memory that was not freed.
template <class Place, class Act>
void runSteps(std::span<const u8> input, u32 steps_per_testbed, const Act &act)
{
    static Place *place = nullptr; // the last testbed is not destroyed: it ends with the process
    static u32 age;
    while (input.size() >= sizeof(FuzzStep)) {
        if (!place || age++ == steps_per_testbed) {
            delete place;
            input_log.restartFile();
            place = std::make_unique<Place>().release();
            age = 1;
        }
        FuzzStep step;
        std::memcpy(&step, input.data(), sizeof step);
        input = input.subspan(sizeof step);
        const auto content =
            input.first(std::min({std::size_t(step.length[0] | step.length[1] << 8), kLongest, input.size()}));
        input = input.subspan(content.size());
        step.length[0] = u8(content.size()), step.length[1] = u8(content.size() >> 8);
        input_log.appendToFile({reinterpret_cast<const u8 *>(&step), sizeof step});
        input_log.appendToFile(content);
        act(*place, step, content);
    }
}

extern "C" int LLVMFuzzerInitialize(int *argc, char ***argv)
{
    input_log.setPathFromArguments(*argc, *argv);
    return 0;
}
