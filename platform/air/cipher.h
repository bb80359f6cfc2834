// FrameEncryptor: protects 802.11 frames by WEP, TKIP, CCMP, GCMP or BIP. It supplies the bytes of a real transmission,
// for example for a capture file. Stations and access points on the simulated medium don't decrypt such frames: they
// compare keys and read plain text.
#pragma once

#include "platform/air/frame.h"

namespace air {

// Returns the TKIP MIC of a whole MSDU. key: the MIC key for the direction of the frame. The hardware adds and checks
// this MIC only in unfragmented frames. For a fragmented MSDU, the sender appends the MIC before it splits the MSDU,
// and the receiver removes the MIC after reassembly.
Bytes computeTkipMic(std::span<const u8> key, const Address &to, const Address &from, u8 tid, std::span<const u8> body);
constexpr std::size_t TKIP_MIC_LENGTH = 8, TKIP_MIC_KEY_FROM_AP = 16,
                      TKIP_MIC_KEY_FROM_STATION = 24; // TKIP_MIC_KEY_*: offsets in the pairwise key

class FrameEncryptor {
  public:
    // Returns the header and the encrypted body, without the frame check sequence. With BIP, the body stays plain text
    // and gets a MIC. A frame without a key is returned unchanged.
    Bytes protectFrame(const Frame &);

  private:
    Bytes encryptTkip(const Frame &, std::span<const u8> key);
};

} // namespace air
