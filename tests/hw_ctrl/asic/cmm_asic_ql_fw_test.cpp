#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_fw.h"

#include "tests/fixtures/fw_board.h"

#include <gtest/gtest.h>

// A key with a wrong algorithm, or one that never reaches the firmware, causes no error in the driver: only the peers
// can't decrypt the frames.
TEST(KeyCommand, KeysAreSentInTheFirmwaresFormat)
{
    FwBoard board;
    board.startFirmware();
    // Each WtblSecurityKey that the firmware has received, as "algorithm:length". "r" and "i" stand for its fields rkv
    // and ikv, and "-" means that it removes the key.
    std::string sent;
    board.firmware.watcher = [&sent](const chip::Command &command) {
        const chip::View key = command.payload.from(8);
        sent += (sent.empty() ? "" : " ") + std::string(key.byte(4) ? "-" : "") + std::to_string(key.byte(7)) +
                (key.byte(5) ? "r" : "") + (key.byte(6) ? "i" : "") + ":" + std::to_string(key.byte(9));
    };

    const struct {
        const char *what;
        u32 operation, direction, cipher;
        u8 length;
        const char *expected;
    } cases[] = {
        {"a pairwise key", SEC_KEY_OP_ADD_PAIRWISE, SEC_KEY_DIR_BOTH, CIPHER_CCMP128, 16, "4r:16"},
        {"WEP by its length", SEC_KEY_OP_ADD_GROUP, SEC_KEY_DIR_TX, CIPHER_WEP, 13, "5:13"},
        {"which has to be one", SEC_KEY_OP_ADD_GROUP, SEC_KEY_DIR_TX, CIPHER_WEP, 10, ""},
        {"an own group's, with its integrity key", SEC_KEY_OP_ADD_GROUP, SEC_KEY_DIR_TX, CIPHER_CCMP128, 32,
         "10:32 4:32"},
        {"another's", SEC_KEY_OP_ADD_GROUP, SEC_KEY_DIR_RX, CIPHER_CCMP128, 32, "10ri:32 4ri:32"},
        {"removed", SEC_KEY_OP_REMOVE_GROUP, SEC_KEY_DIR_TX, CIPHER_CCMP128, 0, "-10:32 -4:32"},
        {"TKIP, whose MIC keys change places", SEC_KEY_OP_ADD_PAIRWISE, SEC_KEY_DIR_BOTH, CIPHER_TKIP, 32, "2r:32"},
    };
    for (auto &c : cases) {
        SEC_KEY_REQUEST request{
            .Operation = c.operation, .Direction = c.direction, .Cipher = c.cipher, .Wcid = 3, .KeyLen = c.length};
        // First bytes of the two TKIP MIC keys.
        request.Key[32] = 0xA1;
        request.Key[40] = 0xB2;
        sent.clear();
        ignore_failure(QlAsicAddRemoveKeyTabByFw(board.pAd, &request));
        EXPECT_EQ(c.expected, sent) << c.what;
    }
    const auto &key = board.firmware.asked.stations[3].key.bytes;
    EXPECT_EQ((std::pair{0xB2, 0xA1}), (std::pair{int(key[16]), int(key[24])})) << "of the TKIP key";
}
