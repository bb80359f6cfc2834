// SETTINGS.md explains every private command and every key of the settings file.
#include "board/keywords.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <regex>
#include <set>

namespace {

// A row of the page describes one name, or a family of numbered names such as "Key1" to "Key4".
std::string family_of(const std::string &name) { return std::regex_replace(name, std::regex("[0-9]+"), "#"); }

struct SettingsPage {
    std::set<std::string> names; // "set Channel", "file Channel", and "set Key#" for a family

    SettingsPage()
    {
        const std::regex row(R"re(^\| `([^`]+)`( …)? \| ([^|]*) \|)re"), place("set|show|file");
        std::ifstream page("SETTINGS.md");
        std::smatch cells;
        for (std::string line; std::getline(page, line);)
            if (std::regex_search(line, cells, row)) {
                const std::string name = cells[2].matched ? family_of(cells[1]) : cells[1].str(), places = cells[3];
                for (std::sregex_iterator found(places.begin(), places.end(), place), end; found != end; ++found)
                    names.insert(found->str() + " " + name);
            }
    }
    void expectRow(const std::string &place, const std::string &name) const
    {
        EXPECT_TRUE(names.contains(place + " " + name) || names.contains(place + " " + family_of(name)))
            << place << " " << name;
    }
};

} // namespace

TEST(SettingsPage, EachCommandAndProfileKeyHasRow)
{
    const SettingsPage page;
    for (const char *command : {"set", "show"})
        for (const Keyword &keyword : driver_keywords(command))
            page.expectRow(command, keyword.name);

    const std::regex key(R"re(\{"(\w+)",\s*\w+,\s*\w+)re"); // a row that loads a key, or merges it from two files
    u32 keys = 0;
    for (const auto &file : std::filesystem::directory_iterator("ql_wifi/embedded/common/profile")) {
        std::ifstream source(file.path());
        const std::string code(std::istreambuf_iterator<char>(source), {});
        for (std::sregex_iterator found(code.begin(), code.end(), key), end; found != end; ++found, keys++)
            page.expectRow("file", (*found)[1]);
    }
    EXPECT_LT(100u, keys);
}
