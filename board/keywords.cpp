#include "board/keywords.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/os/linux/log.h"

#include <algorithm>
#include <cctype>
#include <numeric>
#include <utility>

static std::string to_lower_case(std::string text)
{
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    return text;
}

Keywords driver_keywords(const std::string &command)
{
    Keywords all;
    for (const COMMAND_FILE *file : all_command_files())
        for (const PRIV_CMD_ENTRY &row : command == "set"    ? file->set
                                         : command == "show" ? file->show
                                                             : std::span<const PRIV_CMD_ENTRY>())
            all.push_back({row.keyword, row.target != CMD_FOR_LINK, row.target != CMD_FOR_BSS});
    std::ranges::sort(all, {}, [](const Keyword &keyword) { return to_lower_case(keyword.name); });
    return all;
}

// Recognises a query command by a part of its name, as in ATEHELP, EERead and get_fid.
bool is_query_command(const std::string &line)
{
    constexpr const char *kWords[] = {"show", "help", "info",  "dump", "read",  "get_", "version",
                                      "stat", "free", "check", "gen",  "query", "re2p", "rrf"};
    const std::string name = to_lower_case(line.substr(0, line.find('=')));
    return std::ranges::any_of(kWords, [&](const char *word) { return name.find(word) != std::string::npos; });
}

bool is_configuration_log(const kern::LogLine &line) { return line.category == LOG_CFG; }

std::string format_columns(const std::vector<std::string> &names)
{
    constexpr std::size_t width = 80, gap = 2;
    if (names.empty())
        return "";
    const std::size_t longest = std::ranges::max(names, {}, &std::string::size).size() + gap;
    const std::size_t columns = std::max<std::size_t>((width + gap) / longest, 1);
    const std::size_t lines = (names.size() + columns - 1) / columns;
    std::string text;
    for (std::size_t line = 0; line < lines; line++) {
        for (std::size_t i = line; i < names.size(); i += lines)
            text += names[i] + (i + lines < names.size() ? std::string(longest - names[i].size(), ' ') : "\n");
    }
    return text;
}

// Returns how many letters must be inserted, deleted, changed or swapped to turn one text into the other.
static std::size_t edit_distance(const std::string &a, const std::string &b)
{
    std::vector<std::size_t> row(b.size() + 1), above, before;
    std::iota(row.begin(), row.end(), 0);
    for (std::size_t i = 0; i < a.size(); i++) {
        before = std::exchange(above, row);
        row[0]++;
        for (std::size_t j = 0; j < b.size(); j++) {
            row[j + 1] = std::min({above[j] + (a[i] != b[j]), above[j + 1] + 1, row[j] + 1});
            if (i && j && a[i] == b[j - 1] && a[i - 1] == b[j])
                row[j + 1] = std::min(row[j + 1], before[j - 1] + 1);
        }
    }
    return row.back();
}

std::vector<std::string> closest_names(const std::vector<std::string> &names, const std::string &mistyped)
{
    // A mistyped text with at least "whole_word" characters also finds the names that contain it.
    constexpr std::size_t most = 3, whole_word = 3;
    const std::string wanted = to_lower_case(mistyped);
    std::vector<std::pair<std::size_t, std::string>> near;
    for (const std::string &name : names) {
        const std::string candidate = to_lower_case(name);
        const std::size_t steps = edit_distance(wanted, candidate);
        const bool has_it = wanted.size() >= whole_word && candidate.find(wanted) != std::string::npos;
        if (has_it || steps <= std::max<std::size_t>(wanted.size() / 3, 1))
            near.emplace_back(steps, name);
    }
    std::ranges::sort(near);
    std::vector<std::string> found;
    for (std::size_t i = 0; i < std::min(near.size(), most); i++)
        found.push_back(near[i].second);
    return found;
}
