#include "ql_wifi/mcu/cmd_debug.h"

#include "ql_wifi/mcu/cmd_kinds.h"

// --- log and versions -------------------------------------------------------------------------------------------

Status QlCmdFwLog2Host(VSMP_ADAPTER *pAd, u8 mcu_dest, u32 control)
{
    const FwOp op{.ext = EXT_CMD_ID_FW_LOG_2_HOST, .flags = 0, .dest = mcu_dest, .result = nullptr};
    LOG(LOG_CFG, LOG_OFF, ":%s: McuDest(%d):%s", __func__, mcu_dest, mcu_dest ? "HOST2CR4" : "HOST2N9");
    const Status ret = send_cmd(pAd, __func__, op, std::array<u8, 4>{u8(control)});
    LOG(LOG_CFG, LOG_OFF, "%s: %s (ret = %d)", __func__, mcu_dest ? "CR4" : "N9", ret);
    return ret;
}

struct NicCapability {
    char date[16], version[12];
};
WIRE_SIZE(NicCapability, 28);

static bool print_firmware_versions(CMD_MSG *, std::span<const u8> reply)
{
    const auto *versions = wire_record_at<NicCapability>(reply);
    if (!versions)
        return false;
    LOG_PIECE(LOG_FW, LOG_OFF, "The data code of firmware:");
    for (char letter : versions->date)
        LOG_PIECE(LOG_FW, LOG_OFF, "%c", letter);
    LOG_PIECE(LOG_FW, LOG_OFF, "\nThe version code of firmware:");
    for (char letter : versions->version)
        LOG_PIECE(LOG_FW, LOG_OFF, "%c", letter);
    LOG_PIECE(LOG_FW, LOG_OFF, "\n");
    return true;
}

Status CmdNicCapability(VSMP_ADAPTER *pAd)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_NIC_CAPABILITY,
                      .flags = FW_READ,
                      .expect = sizeof(NicCapability),
                      .rsp = print_firmware_versions,
                      .result = FW_RESULT_RET};
    return send_cmd(pAd, __func__, op);
}

// --- self-tests -------------------------------------------------------------------------------------------------

static bool CmdExtGeneralTestRsp(CMD_MSG *, std::span<const u8> reply)
{
    if (reply.empty())
        return false;
    LOG(LOG_FW, LOG_OFF, "General Test status=%d", reply[0]);
    if (reply[0] == 0)
        LOG(LOG_FW, LOG_INFO, "%s: General Test success", __func__);
    else
        LOG(LOG_FW, LOG_ERROR, "%s: General Test success Unknow Status(%d)", __func__, reply[0]);
    return true;
}

enum : u8 { GENERAL_TEST_DETECTION = 1, GENERAL_TEST_POWER_SAVE = 2 }; // GeneralTest::category

struct GeneralTest {
    u8 category, action, reserved2[2];
    u8 value[2], reserved6[2];
};
WIRE_SIZE(GeneralTest, 8);

static Status run_general_test(VSMP_ADAPTER *pAd, const char *name, const GeneralTest &test)
{
    constexpr FwOp op{
        .ext = EXT_CMD_ID_GENERAL_TEST, .flags = FW_SET, .rsp = CmdExtGeneralTestRsp, .result = FW_RESULT_RET};
    LOG(LOG_FW, LOG_TRACE, "%s: ucCategory=%d, ucAction=%d", name, test.category, test.action);
    return send_cmd(pAd, name, op, test);
}

Status CmdExtGeneralTestOn(VSMP_ADAPTER *pAd, u8 enable)
{
    return run_general_test(pAd, __func__, {.category = GENERAL_TEST_DETECTION, .action = 1, .value = {enable}});
}
Status CmdExtGeneralTestMode(VSMP_ADAPTER *pAd, u8 module, u8 sub_module)
{
    return run_general_test(pAd, __func__,
                            {.category = GENERAL_TEST_DETECTION, .action = 2, .value = {module, sub_module}});
}
Status CmdExtGeneralTestAPPWS(VSMP_ADAPTER *pAd, u8 action)
{
    return run_general_test(pAd, __func__, {.category = GENERAL_TEST_POWER_SAVE, .action = action});
}

// --- commands that the user enters ------------------------------------------------------------------------------

static bool CmdExtEventRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    LOG_PIECE(LOG_FW, LOG_OFF, "CmdEID=0x%x, EVENT[%d] = ", msg->attr.ext_cmd_type, reply.size());
    for (u8 byte : reply)
        LOG_PIECE(LOG_FW, LOG_OFF, "0x%x ", byte);
    LOG_PIECE(LOG_FW, LOG_OFF, "\n");
    return true;
}

void QlCmdSendRaw(VSMP_ADAPTER *pAd, u8 ext_cid, std::span<const u8> payload, u8 set)
{
    const FwOp op{.ext = ext_cid,
                  .flags = u8(CMD_FLAG_NEED_RSP | CMD_FLAG_NEED_WAIT | (set ? CMD_FLAG_SET : 0)),
                  .expect = FW_ANY_LENGTH,
                  .rsp = CmdExtEventRsp};
    const Status ret = send_cmd(pAd, __func__, op, payload);
    if (ret == STATUS_NO_RESOURCE)
        LOG(LOG_FW, LOG_ERROR, "%s DuvozAllocCmdMsg error !!! ", __func__);
}

static bool CmdHIFLoopbackRsp(CMD_MSG *, std::span<const u8> reply)
{
    if (reply.empty())
        return false;
    LOG(LOG_FW, LOG_OFF, "HIF Loopback status=%d", reply[0]);
    if (reply[0] == 0)
        LOG(LOG_FW, LOG_INFO, "%s: Request target address and length success", __func__);
    else
        LOG(LOG_FW, LOG_ERROR, "%s: Unknow Status(%d)", __func__, reply[0]);
    return true;
}

Status CmdHIFLoopbackReq(VSMP_ADAPTER *pAd, u32 low, u32 high)
{
    constexpr FwOp op{.flags = u8(FW_READ) | CMD_FLAG_NA,
                      .rsp = CmdHIFLoopbackRsp,
                      .cmd = CMD_ID_CH_PRIVILEGE,
                      .result = FW_RESULT_RET};
    const u32 value = high << 16 | (low & 0xFFFF);
    LOG(LOG_FW, LOG_OFF, "loopback value=0x%x", value);
    return send_cmd(pAd, __func__, op, le32(value));
}
