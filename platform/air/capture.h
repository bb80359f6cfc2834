// Writes what passes through the air as a pcap file: IEEE 802.11 frames, each behind a radiotap header.
#pragma once

#include "platform/air/cipher.h"

#include <fstream>

namespace air {

class Medium;

class Capture {
  public:
    Capture(Medium &, const std::string &file); // throws std::system_error
    ~Capture();
    Capture(const Capture &) = delete;

    bool hasAllFrames() const { return file.good(); } // false: the file lacks frames

  private:
    void writeFrame(const Frame &);

    Medium &medium;
    std::ofstream file;
    FrameEncryptor sealer;
};

} // namespace air
