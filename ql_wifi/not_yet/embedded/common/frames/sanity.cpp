/*
 * Checks block-ack messages and answers TRUE to accept or FALSE to refuse. Requests of our own are
 * held against their struct size and the station limit, ADDBA frames of peers against a length and
 * the immediate-policy bit. The checks change no adapter state; the ADDBA request check also hands
 * out the sender's address.
 */
#include "ql_wifi/embedded/common/frames/sanity.h"

#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

namespace {

// A 24-byte management header plus 9 bytes of ADDBA body gives 33, plus 6 bytes of DELBA body
// gives 30.
constexpr u32 ADDBA_LEN = 33, DELBA_LEN = 30;

FrameView view_of(const void *msg, u32 len)
{
    // The cap keeps an oversized len from stretching the view beyond the largest MLME message.
    return {{static_cast<const u8 *>(msg), len < MLME_MSG_MAX_LEN ? len : MLME_MSG_MAX_LEN}};
}

// The lowest bit of the first octet marks group addresses: 0x01 and 0xFF match, 0x02 does not.
bool is_group(const u8 *addr) { return addr[0] & 1; }

} // namespace

// --- requests of our own --------------------------------------------------------------------------------------------

int MlmeAddBAReqSanity(VSMP_ADAPTER *pAd, const void *msg, u32 len)
{
    const auto *request = static_cast<const ADDBA_REQ_MSG *>(msg);
    // The size is tested before any field is read, since a shorter message would not hold them.
    if (len != sizeof *request)
        LOG(LOG_SEC, LOG_TRACE, "MlmeAddBAReqSanity fail - message lenght not correct.\n");
    else if (request->Wcid >= HcGetMaxStaNum(pAd))
        LOG(LOG_SEC, LOG_TRACE, "MlmeAddBAReqSanity fail - The peer Mac is not associated yet.\n");
    else if (is_group(request->Addr))
        LOG(LOG_SEC, LOG_TRACE, "MlmeAddBAReqSanity fail - broadcast address not support BA\n");
    else
        return TRUE;
    return FALSE;
}

int MlmeDelBAReqSanity(VSMP_ADAPTER *pAd, const void *msg, u32 len)
{
    const auto *request = static_cast<const DELBA_REQ_MSG *>(msg);
    if (len != sizeof *request) {
        LOG(LOG_SEC, LOG_ERROR, "MlmeDelBAReqSanity fail - message lenght not correct.\n");
        return FALSE;
    }
    // Bounds the index into MacTab.Content below, whatever station limit HcGetMaxStaNum reports.
    if (request->Wcid >= MAX_LEN_OF_MAC_TABLE)
        return FALSE;
    // The address must also match the entry at this Wcid, so a request fails once the slot belongs
    // to another station.
    if (request->Wcid >= HcGetMaxStaNum(pAd))
        LOG(LOG_SEC, LOG_ERROR, "MlmeDelBAReqSanity fail - The peer Mac is not associated yet.\n");
    else if (request->TID >= 16)
        LOG(LOG_SEC, LOG_ERROR, "MlmeDelBAReqSanity fail - The peer TID is incorrect.\n");
    else if (!os_equal_mem(pAd->MacTab.Content[request->Wcid].Addr, request->Addr, ADDR_LEN))
        LOG(LOG_SEC, LOG_ERROR, "MlmeDelBAReqSanity fail - the peer addr dosen't exist.\n");
    else
        return TRUE;
    return FALSE;
}

// --- agreements of peers --------------------------------------------------------------------------------------------

static constexpr u16 BA_IMMEDIATE = 0x2;

int PeerAddBAReqActionSanity(VSMP_ADAPTER *, const void *msg, u32 len, u8 *addr2)
{
    const FrameView frame = view_of(msg, len);
    if (!frame.has(ADDBA_LEN)) {
        LOG(LOG_SEC, LOG_ERROR, "PeerAddBAReqActionSanity: ADDBA Request frame length size = %ld incorrect\n", len);
        return FALSE;
    }
    // Offset 10 is the transmitter address. It is written before the policy test, so the caller
    // has it even when that test fails.
    os_move_mem(addr2, &frame.left[10], ADDR_LEN);
    // The parameters follow category, action and token at 24 to 26. For example, 0x1002 means
    // immediate policy, TID 0 and 64 buffers.
    const u16 parm = frame.get_le16(27);
    if (parm & BA_IMMEDIATE)
        return TRUE;
    LOG(LOG_SEC, LOG_ERROR, "PeerAddBAReqActionSanity: ADDBA Request Ba Policy[%d] not support\n", parm >> 1 & 1);
    LOG(LOG_SEC, LOG_ERROR, "ADDBA Request. tid=%x, Bufsize=%x, AMSDUSupported=%x \n", parm >> 2 & 0xF, parm >> 6,
        parm & 1);
    return FALSE;
}

int PeerAddBARspActionSanity(VSMP_ADAPTER *, const void *msg, u32 len)
{
    const FrameView frame = view_of(msg, len);
    if (!frame.has(ADDBA_LEN)) {
        LOG(LOG_SEC, LOG_ERROR, "%s(): ADDBA Resp frame length incorrect(len=%ld)\n", __func__, len);
        return FALSE;
    }
    // A response carries a two-byte status code first, so its parameters start at 29 instead of
    // 27.
    if (frame.get_le16(29) & BA_IMMEDIATE)
        return TRUE;
    LOG(LOG_SEC, LOG_ERROR, "%s(): ADDBA Resp Ba Policy[%d] not support\n", __func__, 0);
    return FALSE;
}

int PeerDelBAActionSanity(VSMP_ADAPTER *pAd, u8 wcid, const void *, u32 len)
{
    // The length must match exactly, and a refusal is not logged.
    return len == DELBA_LEN && wcid < HcGetMaxStaNum(pAd);
}
