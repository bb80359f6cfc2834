// Writes text files of many thousand lines. Lines are collected and written in blocks of up to 256 bytes, because a
// separate write for each line would be slow.
#pragma once

#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/text.h"

class LineWriter {
  public:
    LineWriter(kern::File *output_file, u8 *write_failed_flag) : file(output_file), failed(write_failed_flag) {}
    ~LineWriter() { flush(); }
    LineWriter(const LineWriter &) = delete;

    template <class... Args>
    void buffer_line(const char *format, const Args &...args) // the line must have at most 31 characters
    {
        constexpr u32 longest = 32;
        if (sizeof text - used < longest)
            flush();
        used += os_format(std::span(text + used, longest), format, args...);
    }
    void flush()
    {
        if (used && VsmpOSFileWrite(file, text, used) != s32(used))
            *failed = TRUE;
        used = 0;
    }

  private:
    kern::File *file;
    u8 *failed; // set to 1 when a write fails
    u32 used = 0;
    char text[256];
};
