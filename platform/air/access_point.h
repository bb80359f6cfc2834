// AccessPoint: a neighbouring access point that only sends beacons and answers probe requests. RootAp (root_ap.h) also
// accepts stations.
#pragma once

#include "platform/air/medium.h"

namespace air {

// Returns a beacon frame with a beacon interval of 100, the elements for SSID, rates and channel, and then
// more_elements.
Bytes makeBeacon(const Address &, const std::string &ssid, u8 channel, std::span<const u8> more_elements = {});

class AccessPoint : public Listener {
  public:
    AccessPoint(Medium &, u8 channel, Bytes beacon, u32 period_ms = 100, s8 dbm = -60);
    ~AccessPoint() override;

    u8 channel;
    Bytes beacon; // the beacon frame; a test may change it at any time
    u32 period_ms;
    s8 dbm;
    u64 asked = 0;          // number of probe requests that were answered
    bool silent = false;    // True: the access point neither sends nor receives
    bool is_hidden = false; // beacons have an empty SSID, and only a probe request with the SSID is answered

    Address address() const { return Frame{.bytes = beacon}.address(2); }
    bool isTunedTo(u8 where) const override { return where == channel && !silent; }
    bool hasAddress(const Address &a) const override { return a == address(); }
    void receiveFrame(const Frame &) override;
    bool isWatched() const override { return false; }

  protected:
    virtual void beforeBeacon() {}
    Medium &medium;
    u16 sequence = 0;

  private:
    void sendDueBeacon();
    void sendBeaconOrProbeResponse(u8 kind, const Address &to);
};

} // namespace air
