// Writes ql_wifi/chip/ql5290_images.cpp: small stand-in firmware images for the chip's two processors.
//     build/check/make_images >ql_wifi/chip/ql5290_images.cpp
#include "platform/chip/images.h"

#include <cstdio>

namespace {

void print(const char *name, std::span<const u8> image)
{
    std::printf("constexpr u8 %s_bytes[] = {", name);
    for (std::size_t i = 0; i < image.size(); i++)
        std::printf("%s%u,", i % 28 ? "" : "\n    ", image[i]);
    std::printf("\n};\n\n");
}

// Names of the firmware's counters, for the driver's symbol map. The counters are in the firmware's data memory.
constexpr const char *kVariables[] = {
    "g_boot_count",       "g_idle_loops",       "g_last_tick",         "g_cmd_received",     "g_cmd_answered",
    "g_cmd_refused",      "g_evt_queued",       "g_evt_dropped",       "g_beacon_sent",      "g_beacon_late",
    "g_tx_done_tokens",   "g_tx_free_reports",  "g_rx_translated",     "g_rx_passed",        "g_ba_opened",
    "g_ba_closed",        "g_recovery_started", "g_recovery_finished", "g_recovery_last_us", "g_thermal_reports",
    "g_calibration_runs", "g_channel_switches", "g_wtbl_updates",      "g_heap_low_water",
};

} // namespace

int main()
{
    std::printf("// Small stand-in firmware images for the chip's two processors, made by tools/make_images.\n"
                "#include \"ql_wifi/chip/ql5290_images.h\"\n\n"
                "// clang-format off\n"
                "namespace {\n\n");
    print("patch", chip::romPatch(1230));
    print("patch_e1", chip::romPatch(580, 0));
    print("n9", chip::n9Image(6072));
    print("n9_e1", chip::n9Image(5296, 0));
    print("cr4", chip::cr4Image(1536));
    std::printf("} // namespace\n\n"
                "constinit const std::span<const u8> ql5290_rom_patch = patch_bytes;\n"
                "constinit const std::span<const u8> ql5290_rom_patch_e1 = patch_e1_bytes;\n"
                "constinit const std::span<const u8> ql5290_fw_n9 = n9_bytes;\n"
                "constinit const std::span<const u8> ql5290_fw_n9_e1 = n9_e1_bytes;\n"
                "constinit const std::span<const u8> ql5290_fw_cr4 = cr4_bytes;\n\n"
                "const FwSymbol symbol_map[] = {\n");
    u32 address = 0x020A7000;
    for (const char *name : kVariables)
        std::printf("    {\"%08x\", \"%s\"},\n", address += 4, name);
    std::printf("    {},\n};\n");
}
