// SETTINGS.md explains every private command and every key of the settings file.
#include "board/keywords.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <regex>
#include <set>

namespace {

// Returns "Key#" for "Key1". The row "Key1 …" of SETTINGS.md describes all names that differ only in this number.
std::string family_of(const std::string &name) { return std::regex_replace(name, std::regex("[0-9]+"), "#"); }

struct SettingsPage {
    // Rows of the page. "set Channel" is a private command, and "file Channel" a key of the settings file. "set Key#"
    // stands for "set Key1" to "set Key4".
    std::set<std::string> names;

    SettingsPage()
    {
        const std::regex row(R"re(^\| `(\w+)`( …)? \| ([^|]*) \|)re"), place("set|show|file");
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

std::string read_profile_sources()
{
    std::string code;
    for (const auto &file : std::filesystem::directory_iterator("ql_wifi/embedded/common/profile"))
        code.append(std::istreambuf_iterator<char>(std::ifstream(file.path()).rdbuf()), {});
    return code;
}

} // namespace

TEST(SettingsPage, EachCommandAndProfileKeyHasRow)
{
    const SettingsPage page;
    for (const char *command : {"set", "show"})
        for (const Keyword &keyword : driver_keywords(command))
            page.expectRow(command, keyword.name);

    const std::regex key(R"re(\{"(\w+)",\s*\w+,\s*\w+)re"); // a row of a key table, such as kSwitches or kRules
    const std::string code = read_profile_sources();
    u32 keys = 0;
    for (std::sregex_iterator found(code.begin(), code.end(), key), end; found != end; ++found, keys++)
        page.expectRow("file", (*found)[1]);
    EXPECT_LT(100u, keys);
}

TEST(SettingsPage, EachRowNamesCommandOrProfileKey)
{
    std::set<std::string> known;
    const auto add = [&](const std::string &place, const std::string &name) {
        known.insert({place + " " + name, place + " " + family_of(name)});
    };
    for (const char *command : {"set", "show"})
        for (const Keyword &keyword : driver_keywords(command))
            add(command, keyword.name);
    const std::regex text(R"re("([\w%]+)")re"), number("%d"); // a text such as "Key%dStr" stands for a family of keys
    const std::string code = read_profile_sources();
    for (std::sregex_iterator found(code.begin(), code.end(), text), end; found != end; ++found)
        add("file", std::regex_replace((*found)[1].str(), number, "#"));
    for (const std::string &row : SettingsPage().names)
        EXPECT_TRUE(known.contains(row)) << row;
}
