// An access point without the driver: the host of the chip model answers management frames by a fixed script. Tests use
// this access point to check the chip model together with the stations of the air model.
#pragma once

#include "tests/platform/chip/host.h"

#include "platform/air/station.h"
#include "platform/chip/firmware.h"
#include "platform/chip/mac_tables.h"

struct ScriptedAir {
    air::Medium air;
};

struct ScriptedAp : ScriptedAir, Host {
    static constexpr chip::Address OWN{0x02, 0x51, 0x90, 0, 0, 1};
    static constexpr u8 CHANNEL = 36, ENTRY = 5;
    static constexpr u8 SIX_MBIT = 1 << 6 | 11; // 6 Mbit/s, the lowest rate on 5 GHz, in the format of a TX descriptor
    u16 token = 0;
    u16 refuses = 0; // status code in the association responses of this access point
    std::vector<air::Frame> received_frames;
    std::vector<std::vector<u8>> buffers; // the same frames as in received_frames, with their RX descriptors

    ScriptedAp()
    {
        chip.state.own_macs[0] = {.active = true, .band = 0, .address = OWN};
        chip.state.bsses[0] = {.active = true, .own_mac = 0, .bmc_wlan_idx = 100, .bssid = OWN};
        chip.state.bands[0].control_channel = CHANNEL;
        chip.word(0x21230) = CHANNEL;
        chip.attachToMedium(air);
        for (const u32 entry : {0u, u32(ENTRY)})
            chip.mac->setWtblField(entry, 6, 0, 12, SIX_MBIT);
        chip.firmware->asked.bsses[0].broadcast_rate = 1 << 13;
    }

    void registerStation(const chip::Address &station)
    {
        chip.state.stations[ENTRY] = {.known = true, .connected = true, .address = station, .aid = 1, .qos = true};
        chip.mac->setWtblAddress(ENTRY, station);
    }

    void sendFrame(const air::Bytes &frame, u32 header_length, u32 entry = 0)
    {
        Slot slot = makeTxSlot(frame, ++token, header_length);
        slot.txp[0] |= header_length ? 4 : 0;
        slot.txd[1] |= header_length ? entry : ENTRY;
        fillTxSlot(0, slot, frame, token);
        startTxRing(0);
    }
    void sendManagement(u8 kind, const air::Address &to, const air::Bytes &body)
    {
        air::Bytes frame = {kind, 0, 0, 0};
        air::add(frame, to);
        air::add(frame, OWN);
        air::add(frame, OWN);
        air::add16(frame, 0);
        air::add(frame, body);
        sendFrame(frame, 24);
    }
    void sendMessage(const air::Address &to, const std::string &text)
    {
        sendFrame(air::buildEthernetFrame(to, OWN, text), 0);
    }

    // Returns the first part of a beacon's or probe response's body: the fixed fields and the SSID.
    static air::Bytes buildBeaconHead()
    {
        air::Bytes body(8);
        air::add(body, std::array<u8, 4>{100, 0, 0x21, 0x04});
        air::addElement(body, 0, std::array<u8, 2>{'c', 'i'});
        return body;
    }

    void answerManagementFrame(const air::Frame &frame)
    {
        switch (frame.kind()) {
        case air::PROBE_REQUEST:
            return sendManagement(air::PROBE_RESPONSE, frame.address(2), buildBeaconHead());
        case air::AUTHENTICATION:
            return sendManagement(air::AUTHENTICATION, frame.address(2), {0, 0, 2, 0, 0, 0});
        case air::ASSOCIATION_REQUEST:
            registerStation(frame.address(2));
            return sendManagement(air::ASSOCIATION_RESPONSE, frame.address(2),
                                  {0x21, 4, u8(refuses), 0, 1, 0xC0, 1, 2, 0x8C, 0x12});
        }
    }

    // Runs the kernel for "ms" milliseconds, stores all frames that the chip receives, and answers the management
    // frames among them. The chip never translates management frames to 802.3.
    void run(u64 ms)
    {
        for (u64 i = 0; i < 2 * ms; i++) {
            kernel.run(500);
            for (const auto &buffer : takeReceivedBuffers()) {
                if (word(buffer, 0) >> 29 != 2)
                    continue;
                buffers.push_back(buffer);
                const bool translated = word(buffer, 1) >> 23 & 1;
                received_frames.push_back({.bytes = Received(buffer).frame});
                if (!translated)
                    answerManagementFrame(received_frames.back());
            }
        }
    }

    air::Station &join(air::Station &station)
    {
        station.startJoin("ci");
        run(60);
        received_frames.clear();
        buffers.clear();
        return station;
    }
};
