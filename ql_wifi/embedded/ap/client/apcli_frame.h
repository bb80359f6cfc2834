// Builds and sends a management frame from a client link, or from a repeater client over the link, to the root access
// point.
#pragma once

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/os/linux/memory.h"

class ClientFrame {
  public:
    ClientFrame(VSMP_ADAPTER *its_card, const LinkOrClient &who, FrameKind kind, const u8 *to, const u8 *bssid)
        : pAd(its_card)
    {
        if (os_alloc_mem(pAd, &bytes, SIZE) != STATUS_OK) {
            bytes = nullptr;
            return;
        }
        len = sizeof(FrameHeader);
        MgtMacHeaderInit(pAd, header(), kind, 0, to, who.own_addr(), bssid);
    }
    ~ClientFrame()
    {
        if (bytes)
            os_free_mem(bytes);
    }
    ClientFrame(const ClientFrame &) = delete;
    explicit operator bool() const { return bytes; } // false: no memory for the frame

    FrameHeader *header() { return reinterpret_cast<FrameHeader *>(bytes); }
    std::span<u8> room() { return {bytes + len, SIZE - len}; }
    void advance_length(u32 more) { len += more; } // the caller has written this many bytes into room()
    void add(const void *data, u32 size)
    {
        if (size > SIZE - len)
            return;
        os_move_mem(bytes + len, data, size);
        len += size;
    }
    void add(le16 number) { add(&number, sizeof number); }
    void add_element(u8 id, const void *body, u32 size)
    {
        if (size > 255 || 2 + size > SIZE - len)
            return;
        const u8 head[] = {id, u8(size)};
        add(head, sizeof head);
        add(body, size);
    }
    void send() { MiniportMMRequest(pAd, 0, bytes, len); }

  private:
    static constexpr u32 SIZE = 1600;
    VSMP_ADAPTER *pAd;
    u8 *bytes;
    u32 len = 0;
};
