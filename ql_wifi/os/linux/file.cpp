#include "ql_wifi/os/linux/file.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include "platform/kernel/pci.h"

static u32 kernel_open_flags(u32 code)
{
    switch (code) {
    case OS_FILE_RDONLY:
        return T_O_RDONLY;
    case OS_FILE_WRONLY:
        return T_O_WRONLY;
    case OS_FILE_CREATE:
        return T_O_CREAT;
    case OS_FILE_TRUNC:
        return T_O_TRUNC;
    }
    return code;
}

int VsmpOSFileOpen(kern::File **file, const char *path, u32 flags, u32)
{
    int error = 0;
    *file = kern::file_open(path, kernel_open_flags(flags), &error);
    if (*file)
        return 0;
    LOG(LOG_OS, LOG_ERROR, "%s(): Error %ld opening %s\n", __func__, -error, path);
    return error;
}

int VsmpOSFileClose(kern::File *file) { return kern::file_close(file); }
void VsmpOSFileSeek(kern::File *file, s32 position) { kern::file_seek(file, position); }

s32 VsmpOSFileRead(kern::File *file, void *buf, u32 len)
{
    u32 done = 0;
    while (done < len) {
        // If a part of the file can't be read, the kernel first returns the bytes before it. Only the next call reports
        // the error.
        const s64 bytes = kern::file_read(file, static_cast<u8 *>(buf) + done, len - done);
        if (bytes < 0) {
            LOG(LOG_OS, LOG_ERROR, bytes == -T_EIO ? "a part of the file can't be read\n" : "no file read method\n");
            return -1;
        }
        if (bytes == 0)
            break;
        done += u32(bytes);
    }
    return s32(done);
}

s32 VsmpOSFileWrite(kern::File *file, const void *buf, u32 len) { return s32(kern::file_write(file, buf, len)); }

int os_file_open(OS_FILE *handle, const char *path, u32 flags, u32 mode)
{
    const int error = VsmpOSFileOpen(&handle->file, path, flags, mode);
    handle->failed = error != 0;
    handle->size = error ? 0 : handle->file->size;
    return error;
}

int os_file_close(OS_FILE *handle)
{
    const int error = VsmpOSFileClose(handle->file);
    handle->file = nullptr;
    return error;
}

s32 os_file_read(OS_FILE *handle, void *buf, u32 len) { return VsmpOSFileRead(handle->file, buf, len); }
s32 os_file_write(OS_FILE *handle, const void *buf, u32 len) { return VsmpOSFileWrite(handle->file, buf, len); }
void os_file_seek(OS_FILE *handle, s32 position) { VsmpOSFileSeek(handle->file, position); }

int os_load_code_from_bin(VSMP_ADAPTER *pAd, u8 **image, const char *name, u32 *length)
{
    *image = nullptr;
    const kern::Firmware *file = nullptr;
    if (const int error = kern::request_firmware(&file, name, pAd->OS_Handle->pDev)) {
        LOG(LOG_OS, LOG_ERROR, "%s:fw not available(/lib/firmware/%s)\n", __func__, name);
        return error;
    }

    const u32 size = u32(file->size);
    *image = static_cast<u8 *>(VsmpOsVmalloc(size));
    if (*image) {
        os_move_mem(*image, file->data, size);
        *length = size;
    }
    kern::release_firmware(file);
    return *image ? 0 : -T_ENOMEM;
}
