// Capture: writes all frames of a medium to a pcap file. Each IEEE 802.11 frame is encrypted as on a real medium, and
// follows a radiotap header with its channel, rate and signal strength.
#pragma once

#include "platform/air/cipher.h"

#include <fstream>

namespace air {

class Medium;

class Capture {
  public:
    Capture(Medium &, const std::string &file); // throws std::system_error if the file can't be created
    ~Capture();
    Capture(const Capture &) = delete;

    bool hasAllFrames() const { return file.good(); } // False: a write failed, and the file lacks frames

  private:
    void writeFrame(const Frame &);

    Medium &medium;
    std::ofstream file;
    FrameEncryptor encryptor;
};

} // namespace air
