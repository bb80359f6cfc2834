// Spectrum capture: paths of the files to which the samples are written.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct SpectrumCapture {
    const char *IqDumpPath, *GainDumpPath;
};
