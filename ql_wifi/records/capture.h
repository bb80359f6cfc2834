// Spectrum capture: default paths of the files for the samples and gains. No code reads these paths:
// mcu/cmd_spectrum.cpp has its own.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct SpectrumCapture {
    const char *IqDumpPath, *GainDumpPath;
};
