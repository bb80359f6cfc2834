#include "ql_wifi/test_mode/ate_backup.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

static constexpr u32 TYPE_MAC_LAST = 4, TYPE_UNKNOWN = 6;
static constexpr Status INVALID_TYPE = Status(2), BACKUP_FULL = Status(3);

template <class Matches>
static ATE_BK_CR *find_backup_entry(VSMP_ADAPTER *pAd, const char *line, const char *caller, Matches matches)
{
    for (ATE_BK_CR &entry : pAd->ATECtrl.BkCr)
        if (matches(entry)) {
            LOG(LOG_BF, LOG_TRACE, line, caller, &entry - pAd->ATECtrl.BkCr);
            return &entry;
        }
    return nullptr;
}

Status QlTestModeBkCr(VSMP_ADAPTER *pAd, u32 offset, u32 type)
{
    if (type == ATE_BK_TYPE_FREE || type > TYPE_UNKNOWN)
        return INVALID_TYPE;
    if (type == TYPE_UNKNOWN) {
        LOG(LOG_BF, LOG_ERROR, "%s:bk-type not supported\n", __func__);
        return STATUS_OK;
    }
    // If the register is already saved, the saved value stays, because it is from before the test.
    if (find_backup_entry(pAd, "%s:update bk entry %d\n", __func__,
                          [=](const ATE_BK_CR &entry) { return entry.type == type && entry.offset == offset; }))
        return STATUS_OK;
    ATE_BK_CR *entry = find_backup_entry(pAd, "%s:find emptyp bk entry %d\n", __func__,
                                         [](const ATE_BK_CR &entry) { return entry.type == ATE_BK_TYPE_FREE; });
    if (!entry)
        return BACKUP_FULL;
    if (type == ATE_BK_TYPE_HIF) {
        REG_ACCESS access{offset, 0};
        if (const Status status = QlCmdMultipleMacRegAccessRead(pAd, &access, 1); status != STATUS_OK)
            return status;
        *entry = {.offset = offset, .value = access.Value, .type = type};
    } else if (!pAd->bRegAccessBlocked) { // a blocked access reads 0, which must not be restored
        *entry = {.offset = offset, .value = chip_read(pAd, offset), .type = type};
    }
    return STATUS_OK;
}

Status QlTestModeRestoreCr(VSMP_ADAPTER *pAd, u32 offset)
{
    ATE_BK_CR *entry = find_backup_entry(pAd, "%s:find entry %d\n", __func__, [=](const ATE_BK_CR &entry) {
        return entry.type != ATE_BK_TYPE_FREE && entry.offset == offset;
    });
    if (!entry)
        return ATE_BK_NOT_SAVED;
    Status status = STATUS_OK;
    if (entry->type > TYPE_MAC_LAST)
        status = CmdIOWrite32(pAd, entry->offset, entry->value);
    else
        chip_write(pAd, entry->offset, entry->value);
    if (status == STATUS_OK)
        entry->type = ATE_BK_TYPE_FREE;
    return status;
}
