/*
 * Runs the kernel model's file calls against a real temporary folder on the host machine. The
 * fixture builds the folder tree, then each test starts a Kernel whose root option points at
 * "board" and compares what the calls return with the host files. The calls take no kernel
 * argument, so a Kernel must be alive before the first of them. Its fault settings make chosen
 * calls fail, and its ledger shows which files are still held.
 */
#include "platform/kernel/file.h"
#include "platform/kernel/world.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

using namespace kern;
namespace fs = std::filesystem;

// The folder "board" is the root of the board's file system. Next to it is a file of the host machine, which no path of
// the board may reach.
struct Files : testing::Test {
    // mkdtemp() replaces the X characters in place, so it needs the writable buffer of a
    // std::string. The path copies the result before that string is destroyed.
    fs::path machine = [] {
        std::string name = (fs::temp_directory_path() / "kernel-files-XXXXXX").string();
        return fs::path(mkdtemp(name.data()));
    }();
    // Built from "machine", so it must stay declared after it.
    fs::path root = machine / "board";

    Files()
    {
        for (const char *folder : {"etc", "tmp", "lib/firmware"})
            fs::create_directories(root / folder);
        writeHostFile(machine / "secret", "of the machine");
        writeHostFile(root / "etc/profile", "Default\nChannel=36\n");
    }
    ~Files() override { fs::remove_all(machine); }

    // The temporary stream closes at the end of the statement, so the text is on disk before the
    // next line runs.
    static void writeHostFile(const fs::path &path, const std::string &text) { std::ofstream(path) << text; }
    static std::string readHostFile(const fs::path &path)
    {
        std::ifstream in(path);
        return {std::istreambuf_iterator(in), {}};
    }
};

// Returns the whole content, or "error " and the code that file_open() stored, so that one string
// comparison covers both outcomes.
static std::string read_file_or_error(const char *path, u32 flags = T_O_RDONLY)
{
    // Starts at a value other than 0, so the check below proves that a successful open stores 0.
    int error = 1;
    File *file = file_open(path, flags, &error);
    if (!file)
        return "error " + std::to_string(error);
    EXPECT_EQ(0, error);
    std::string content(file->size, 0);
    EXPECT_EQ(s64(file->size), file_read(file, content.data(), content.size()));
    // At the end of the file a read returns 0. "error" serves only as a spare buffer here.
    EXPECT_EQ(0, file_read(file, &error, sizeof error));
    EXPECT_EQ(0, file_close(file));
    return content;
}

TEST_F(Files, PathsStayBelowTheRoot)
{
    // An absolute target starts again at the board's root, so this link finds the board's profile,
    // while "out" looks for the machine's path below the root and gets -2. Relative targets start
    // at the link's folder: "../etc" stays inside, "../../secret" climbs one level too far and
    // gets -13.
    fs::create_symlink("/etc/profile", root / "tmp/absolute");
    fs::create_symlink("../etc", root / "tmp/folder");
    fs::create_symlink("../../secret", root / "tmp/up");
    fs::create_symlink(machine / "secret", root / "tmp/out");
    fs::create_symlink("loop", root / "tmp/loop");
    Kernel kernel({.root = root.string() + "/"});

    const std::string profile = "Default\nChannel=36\n";
    // T_O_NOFOLLOW concerns only the last part of a path, so the link "folder" in the middle is
    // still followed. A ".." in the caller's own path is refused even where it would stay below
    // the root, as in "/etc/../etc/profile".
    const struct {
        const char *path;
        u32 flags;
        std::string answer;
    } cases[] = {
        {"/etc/profile", T_O_RDONLY, profile},
        {"etc//./profile", T_O_RDONLY, profile},
        {"/tmp/absolute", T_O_RDONLY, profile},
        {"/tmp/folder/profile", T_O_NOFOLLOW, profile},
        {"/tmp/absolute", T_O_NOFOLLOW, "error -90"},
        {"/tmp/loop", T_O_RDONLY, "error -90"},
        {"/tmp/up", T_O_RDONLY, "error -13"},
        {"/tmp/out", T_O_RDONLY, "error -2"},
        {"/etc/../etc/profile", T_O_RDONLY, "error -13"},
        {"/../secret", T_O_RDONLY, "error -13"},
        {"/etc/none", T_O_RDONLY, "error -2"},
        {"/etc/profile/x", T_O_RDONLY, "error -20"},
        {"/tmp", T_O_WRONLY, "error -21"},
    };
    for (auto &c : cases)
        EXPECT_EQ(c.answer, read_file_or_error(c.path, c.flags)) << c.path;
    EXPECT_EQ(Ledger{}, kernel.ledger());
}

TEST_F(Files, WriteFollowsOpenFlagsAndReportsErrors)
{
    Kernel kernel({.root = root});
    writeHostFile(root / "tmp/dump", "an old and longer text");

    int error;
    File *file = file_open("/tmp/dump", T_O_WRONLY | T_O_CREAT | T_O_TRUNC, &error);
    ASSERT_TRUE(file);
    EXPECT_EQ(0u, file->size);
    EXPECT_EQ(5, file_write(file, "12345", 5));
    file_seek(file, 2);
    // The second write from here fails, once. It must not move the position: "x" lands at offset
    // 2, "y" is lost, "z" lands at offset 3, and "12345" becomes "12xz5".
    kernel.faults.file_write = 2;
    EXPECT_EQ(1, file_write(file, "x", 1));
    EXPECT_EQ(-T_ENOSPC, file_write(file, "y", 1));
    EXPECT_EQ(1, file_write(file, "z", 1));
    EXPECT_NE(std::string::npos, kernel.describe(kernel.ledger()).find("/tmp/dump"));
    kernel.faults.file_close = true;
    EXPECT_EQ(-T_EIO, file_close(file));
    EXPECT_EQ("12xz5", readHostFile(root / "tmp/dump"));

    // The close fault lasts until it is reset, and read_file_or_error() expects a close without
    // error.
    kernel.faults.file_close = false;
    EXPECT_EQ("", read_file_or_error("/tmp/new", T_O_RDWR | T_O_CREAT));
    EXPECT_EQ(fs::perms(0600), fs::status(root / "tmp/new").permissions());
}

TEST_F(Files, FirmwareIsLoadedOnlyFromLibFirmware)
{
    // The explicit length keeps the zero byte, at which a plain literal would end.
    writeHostFile(root / "lib/firmware/ram.bin", std::string("a\0b", 3));
    Kernel kernel({.root = root});

    const Firmware *firmware = nullptr;
    ASSERT_EQ(0, request_firmware(&firmware, "ram.bin", nullptr));
    EXPECT_EQ(std::string_view("a\0b", 3),
              std::string_view(reinterpret_cast<const char *>(firmware->data), firmware->size));
    // Loaded firmware counts as a held file until it is released.
    EXPECT_EQ(1u, kernel.ledger().files);
    release_firmware(firmware);

    EXPECT_EQ(-T_ENOENT, request_firmware(&firmware, "none.bin", nullptr));
    EXPECT_EQ(nullptr, firmware);
    // This path leads to a file that exists below the board's root, yet it is refused because it
    // leaves the firmware folder.
    EXPECT_EQ(-T_EACCES, request_firmware(&firmware, "../../etc/profile", nullptr));
}
