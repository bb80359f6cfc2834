// A board with one card, seen from both sides: what the driver knows of it, and the chip.
#pragma once

#include "board/board.h"

#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

struct OneCard : Board {
    explicit OneCard(BoardOptions options = {}) : Board(std::move(options)) {}

    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(kernel.device("vn0"));
    chip::Chip &qchip = chip(0);
};
