// Names of code addresses, as "function+0x12". The names of the program's functions come from its own symbol table,
// because the dynamic symbol table does not contain static functions. The names of library functions come from the
// dynamic symbol table.
#include "platform/kernel/internal.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cxxabi.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace kern {

struct Function {
    uptr start, end;
    const char *name;
};

static std::span<const char> map_own_executable()
{
    struct stat info;
    const int file = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    if (file < 0 || fstat(file, &info) != 0)
        return {};
    void *bytes = mmap(nullptr, std::size_t(info.st_size), PROT_READ, MAP_PRIVATE, file, 0);
    close(file);
    if (bytes == MAP_FAILED)
        return {};
    return {static_cast<const char *>(bytes), std::size_t(info.st_size)};
}

// Returns the difference between the program's addresses in memory and those in its symbol table. The program is the
// first object that dl_iterate_phdr() reports.
static uptr own_load_address()
{
    uptr base = 0;
    dl_iterate_phdr(
        [](dl_phdr_info *info, std::size_t, void *out) {
            *static_cast<uptr *>(out) = info->dlpi_addr;
            return 1;
        },
        &base);
    return base;
}

static std::vector<Function> read_function_symbols()
{
    std::vector<Function> functions;
    const std::span file = map_own_executable();
    if (file.empty())
        return functions;
    const auto *header = reinterpret_cast<const ElfW(Ehdr) *>(file.data());
    const auto *sections = reinterpret_cast<const ElfW(Shdr) *>(file.data() + header->e_shoff);
    const uptr base = own_load_address();

    for (const auto &section : std::span(sections, header->e_shnum)) {
        if (section.sh_type != SHT_SYMTAB)
            continue;
        const char *names = file.data() + sections[section.sh_link].sh_offset;
        const auto *symbols = reinterpret_cast<const ElfW(Sym) *>(file.data() + section.sh_offset);
        for (const auto &symbol : std::span(symbols, section.sh_size / sizeof *symbols))
            if ((symbol.st_info & 0xF) == STT_FUNC && symbol.st_size > 0)
                functions.push_back(
                    {base + symbol.st_value, base + symbol.st_value + symbol.st_size, names + symbol.st_name});
    }
    std::ranges::sort(functions, {}, &Function::start);
    return functions;
}

// Returns the position of the last "(...)" in a demangled name, or the length of the name.
static std::size_t parameters_start(const std::string &name)
{
    int open = 0;
    for (std::size_t i = name.size(); i-- > 0;) {
        open += name[i] == ')' ? 1 : name[i] == '(' ? -1 : 0;
        if (open == 0 && name[i] == '(')
            return i;
    }
    return name.size();
}

// Returns the position behind the result type, or 0 if the name contains none. Only the demangled names of templates
// contain a result type.
static std::size_t name_start(const std::string &name)
{
    int open = 0;
    for (std::size_t i = name.size(); i-- > 0;) {
        open += name[i] == '>' || name[i] == ')' ? 1 : name[i] == '<' || name[i] == '(' ? -1 : 0;
        if (open == 0 && name[i] == ' ')
            return i + 1;
    }
    return 0;
}

// Returns the function's name without result type and parameters, as the Linux kernel shows the names of its C
// functions.
static std::string short_function_name(const char *mangled)
{
    char *readable = abi::__cxa_demangle(mangled, nullptr, nullptr, nullptr);
    std::string name = readable ? readable : mangled;
    std::free(readable);

    const std::string anonymous = "(anonymous namespace)::";
    for (std::size_t at; (at = name.find(anonymous)) != std::string::npos;)
        name.erase(at, anonymous.size());
    name.resize(parameters_start(name));
    return name.substr(name_start(name));
}

static std::string function_name_with_offset(const char *name, uptr offset)
{
    char text[24];
    std::snprintf(text, sizeof text, "+0x%zx", std::size_t(offset));
    return short_function_name(name) + text;
}

std::string detail::format_symbol(const void *address)
{
    static const std::vector<Function> functions = read_function_symbols();
    const uptr wanted = reinterpret_cast<uptr>(address);
    auto found = std::ranges::upper_bound(functions, wanted, {}, &Function::start);
    if (found != functions.begin() && wanted < (--found)->end)
        return function_name_with_offset(found->name, wanted - found->start);

    Dl_info info;
    if (dladdr(address, &info) && info.dli_sname)
        return function_name_with_offset(info.dli_sname, wanted - reinterpret_cast<uptr>(info.dli_saddr));
    char text[24];
    std::snprintf(text, sizeof text, "0x%zx", std::size_t(wanted));
    return text;
}

} // namespace kern
