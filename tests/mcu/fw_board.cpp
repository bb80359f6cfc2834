#include "tests/mcu/fw_board.h"

#include "ql_wifi/embedded/common/wf_init.h"
#include "ql_wifi/hw_ctrl/cmm_chip_ql.h"
#include "ql_wifi/mcu/fw_download.h"
#include "ql_wifi/os/linux/irq.h"
#include "ql_wifi/os/linux/pci.h"

FwBoard::FwBoard(BoardOptions options) : OneCard(std::move(options))
{
    VsmpOSIRQRequest(pAd->net_dev);
    vsmp_irq_init(pAd);
    DriverOwn(pAd);
    WfHifInit(pAd);
    VsmpNetTaskInit(pAd);
    pAd->chipOps.MCUCtrlInit(pAd);
    pAd->chipOps.FwInit(pAd);
}

FwBoard::~FwBoard()
{
    WfMcuSysExit(pAd);
    kernel.run(1000); // whoever waited wakes and goes
    WfHifSysExit(pAd);
    VsmpOSIRQRelease(pAd->net_dev, pAd->infType, pAd->OS_Handle->pci_dev);
}

int FwBoard::download()
{
    pAd->chipOps.FwPrepare(pAd);
    const int status = NICLoadRomPatch(pAd);
    return status ? status : NICLoadFirmware(pAd);
}

void FwBoard::start()
{
    if (download())
        kern::fault("the firmware does not start");
    kernel.log.clear();
}

FwBoard::Read FwBoard::read(u16 wait_ms)
{
    const FwOp op{
        .ext = EXT_CMD_ID_GET_THERMAL_SENSOR, .flags = 0x07, .expect = 8, .rsp = copy_reply<0, 4>, .wait_ms = wait_ms};
    Read read;
    read.status = send_cmd(pAd, "read", op, le32(0), &read.value);
    return read;
}

void FwBoard::readInThread(Read &read)
{
    struct Call {
        FwBoard *board;
        Read *read;
    };
    const auto body = [](void *argument) {
        const std::unique_ptr<Call> call(static_cast<Call *>(argument));
        *call->read = call->board->read();
        return 0;
    };
    kern::thread_run(body, new Call{this, &read}, "reader");
}
