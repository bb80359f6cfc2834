#include "tests/mcu/commands.h"

Commands::Commands()
{
    board.start();
    list_init(&pAd->SingleSkuPwrList);
    list_init(&pAd->BfBackOffPwrList);
}

std::string Commands::sent(u8 ext, u8 cid)
{
    board.kernel.run(1000);
    chip::Block payload = firmware.last[chip::Firmware::id(cid, ext)];
    while (!payload.empty() && payload.back() == 0)
        payload.pop_back();
    std::string text;
    for (u8 byte : payload) {
        char hex[4];
        snprintf(hex, sizeof hex, text.empty() ? "%02x" : " %02x", byte);
        text += hex;
    }
    return text;
}

void Commands::check(u8 ext, std::initializer_list<Row> rows, u8 cid)
{
    const u16 id = chip::Firmware::id(cid, ext);
    for (const Row &row : rows) {
        firmware.last.erase(id);
        const std::string what = row.payload ? row.payload : "nothing";
        EXPECT_EQ(row.status, row.send(pAd)) << what;
        const std::string payload = sent(ext, cid);
        EXPECT_EQ(row.payload != nullptr, !firmware.last[id].empty()) << what;
        EXPECT_EQ(row.payload ? row.payload : "", payload);
    }
}
