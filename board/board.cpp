#include "board/board.h"

#include "board/iwpriv.h"
#include "ql_wifi/entry/pci.h"
#include "ql_wifi/os/linux/log.h"

#include <cstdlib>
#include <fstream>
#include <system_error>

namespace fs = std::filesystem;

namespace {

// Profiles that the driver reads for its first, second and third card.
constexpr const char *kProfiles[] = {
    "etc/wireless/VS5460/VS5460.dat",
    "etc/wireless/oVex/oVex_ap.dat",
    "etc/wireless/WIFI3/VS5470AP.dat",
};

std::vector<std::unique_ptr<chip::Chip>> create_chips(const BoardOptions &options)
{
    std::vector<std::unique_ptr<chip::Chip>> chips;
    for (int card = 0; card < options.cards; card++) {
        chip::Options settings = {.card = card % 3};
        if (options.card)
            options.card(card, settings);
        chips.push_back(std::make_unique<chip::Chip>(settings));
    }
    return chips;
}

} // namespace

Board::RootFolder::RootFolder(const BoardOptions &options) : path(options.root), own(options.root.empty())
{
    if (!own)
        return;

    std::string name = (fs::temp_directory_path() / "ql5290-XXXXXX").string();
    if (!mkdtemp(name.data()))
        throw std::system_error(errno, std::generic_category(), name);
    path = name;

    for (const char *folder : {"tmp", "lib/firmware"})
        fs::create_directories(path / folder);
    for (const char *profile : kProfiles) {
        fs::create_directories((path / profile).parent_path());
        std::ofstream(path / profile) << "Default\n" << options.profile << "SSID=ql5290\nWirelessMode=14\nChannel=36\n";
    }
}

Board::RootFolder::~RootFolder()
{
    std::error_code ignored;
    if (own)
        fs::remove_all(path, ignored);
}

Board::Board(BoardOptions options)
    : folder(options), chips(create_chips(options)), root(folder.path.string()),
      kernel({.root = root, .seed = options.seed, .shuffle = options.shuffle, .console = options.console})
{
    if (options.debug >= 0)
        DebugLevel = u32(options.debug);
    for (auto &chip : chips)
        kernel.plug(*chip);
    if (options.load_driver)
        loaded = kernel.loadModule(ql5290_module);
}

Board::~Board() = default;

int Board::set(const std::string &device, const std::string &text)
{
    return iwpriv(kernel, device, "set", text).result;
}
int Board::show(const std::string &device, const std::string &text)
{
    return iwpriv(kernel, device, "show", text).result;
}
