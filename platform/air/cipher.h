// FrameEncryptor: encrypts 802.11 frames by WEP, TKIP, CCMP, GCMP and BIP, so that a capture file contains the bytes of
// a real transmission. Stations and access points on the simulated medium don't decrypt frames: they compare keys and
// read plain text.
#pragma once

#include "platform/air/frame.h"

namespace air {

// Returns the TKIP MIC of a whole MSDU. key: the MIC key for the direction of the frame. The hardware handles this MIC
// only for unfragmented frames. For a fragmented MSDU, the sender appends the MIC before it splits the MSDU, and the
// receiver removes the MIC after reassembly.
Bytes computeTkipMic(std::span<const u8> key, const Address &to, const Address &from, u8 tid, std::span<const u8> body);
constexpr std::size_t TKIP_MIC_LENGTH = 8, TKIP_MIC_KEY_FROM_AP = 16,
                      TKIP_MIC_KEY_FROM_STATION = 24; // *_KEY_*: offsets in the pairwise key

class FrameEncryptor {
  public:
    // Returns header and encrypted body, without the frame check sequence. A frame without a key is returned unchanged.
    Bytes protectFrame(const Frame &);

  private:
    Bytes encryptTkip(const Frame &, std::span<const u8> key);
};

} // namespace air
