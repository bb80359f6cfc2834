#include "board/shell.h"

#include "board/iwpriv.h"
#include "platform/air/handshake.h"
#include "platform/air/passphrase.h"
#include "platform/air/wps_peer.h"
#include "platform/kernel/sched.h"

#include <algorithm>
#include <iomanip>
#include <istream>
#include <ostream>
#include <sstream>

using namespace kern;

struct Shell::Command {
    const char *name;
    const char *usage;
    const char *does;
    std::size_t least, most; // number of words behind the command's name
    void (Shell::*run)(const Words &);
};

const Shell::Command Shell::commands[] = {
    {"ifconfig", "ifconfig [DEVICE up|down]", "lists the devices, or starts or stops one", 0, 2, &Shell::ifconfig},
    {"iwpriv", "iwpriv DEVICE [set KEY=VALUE | show KEYWORD]", "the driver's own commands; alone it lists them", 1, 99,
     &Shell::iwpriv},
    {"iwpriv", "iwpriv DEVICE set | show", "lists the keywords that they know", 1, 99, &Shell::iwpriv},
    {"insmod", "insmod [MODULE]", "loads the driver", 0, 1, &Shell::insmod},
    {"rmmod", "rmmod [MODULE]", "removes the driver, and checks that it leaves nothing behind", 0, 1, &Shell::rmmod},
    {"dmesg", "dmesg", "prints the kernel log", 0, 0, &Shell::dmesg},
    {"station", "station NAME join SSID [PASSPHRASE] | ping [HOST] | leave",
     "a station near the board, with a will of its own", 2, 4, &Shell::station},
    {"station", "station NAME push SSID | pin SSID PIN", "joins by a pushed button, or by a PIN", 2, 4,
     &Shell::station},
    {"neighbour", "neighbour SSID CHANNEL [PASSPHRASE] | SSID off", "an access point next door, with hosts behind it",
     2, 3, &Shell::neighbour},
    {"wait", "wait 5s | 20ms | 300us", "lets time pass on the board", 1, 1, &Shell::wait},
    {"help", "help", "prints this list", 0, 0, &Shell::help},
    {"exit", "exit", "ends the board", 0, 0, &Shell::exit},
};

namespace {

std::string reason(int error)
{
    static const std::map<int, const char *> texts = {
        {T_EPERM, "operation not permitted; see dmesg"},
        {T_ENOENT, "no such file"},
        {T_EINTR, "interrupted"},
        {T_EIO, "input/output error"},
        {T_E2BIG, "too long"},
        {T_EAGAIN, "try again"},
        {T_ENOMEM, "no memory"},
        {T_EACCES, "no access"},
        {T_EFAULT, "bad address"},
        {T_EBUSY, "busy"},
        {T_EEXIST, "exists already"},
        {T_ENODEV, "no such device"},
        {T_EINVAL, "invalid argument"},
        {T_EOPNOTSUPP, "not supported"},
        {T_ENETDOWN, "the network is down"},
        {T_ENOTCONN, "not connected"},
    };
    const auto text = texts.find(-error);
    return text == texts.end() ? "error " + std::to_string(error) : text->second;
}

// Returns a hint for a mistyped name: the most similar names or, if there are none, `list`.
std::string meant(const std::vector<std::string> &names, const std::string &mistyped, const std::string &list)
{
    std::string text;
    for (const std::string &near : closest_names(names, mistyped))
        text += (text.empty() ? "there is " : ", ") + near;
    return text.empty() ? list : text;
}

// Splits a command line into words at blanks, as a shell does. Quotes keep a word with blanks together. "#" starts a
// comment.
std::vector<std::string> words_of(const std::string &line)
{
    std::vector<std::string> words;
    bool inside = false;
    char quote = 0;
    for (char c : line) {
        if (quote ? c == quote : c == '"' || c == '\'') {
            quote = quote ? 0 : c;
            if (!inside)
                words.emplace_back();
            inside = true;
        } else if (!quote && (c == ' ' || c == '\t' || c == '\r')) {
            inside = false;
        } else if (!quote && !inside && c == '#') {
            break;
        } else {
            if (!inside)
                words.emplace_back();
            inside = true;
            words.back() += c;
        }
    }
    return words;
}

} // namespace

Shell::Shell(Kernel &kernel, const Module &module, air::Medium &air, std::ostream &answers, std::ostream &errors)
    : kernel(kernel), module(module), air(air), out(answers), err(errors)
{
}

void Shell::run(std::istream &in, bool prompt)
{
    for (std::string line; !over; run(line)) {
        if (prompt)
            out << "# " << std::flush;
        if (!std::getline(in, line)) {
            out << (prompt ? "\n" : "") << std::flush;
            return;
        }
    }
}

void Shell::run(const std::string &line)
{
    const Words words = words_of(line);
    if (words.empty())
        return;

    const auto command = std::ranges::find(commands, words[0], &Command::name);
    if (command == std::end(commands)) {
        std::vector<std::string> names;
        for (const Command &known : commands)
            if (names.empty() || names.back() != known.name)
                names.push_back(known.name);
        return fail(words[0] + ": no such command; " + meant(names, words[0], "try help"));
    }
    if (words.size() - 1 < command->least || words.size() - 1 > command->most) {
        wrongUse(words[0]);
        // Suggests quotes for "station" and "neighbour", whose names and passphrases may contain blanks.
        if (command->most > 2 && words.size() - 1 > command->most)
            fail("quote what has blanks in it, as in 'open sesame'");
        return;
    }
    (this->*command->run)(words);
    kernel.run(1000); // runs the threads that the command has woken, for 1 ms
    out << std::flush;
}

void Shell::wrongUse(const std::string &name)
{
    std::string usage;
    for (const Command &command : commands)
        if (command.name == name)
            usage += (usage.empty() ? "usage: " : "\n       ") + std::string(command.usage);
    fail(usage);
}

void Shell::fail(const std::string &why)
{
    out << std::flush;
    err << why << std::endl;
    any_failed = true;
}

void Shell::check(int result, const std::string &what)
{
    if (result < 0)
        fail(what + ": " + reason(result));
    else if (result > 0)
        fail(what + ": answered " + std::to_string(result));
}

void Shell::ifconfig(const Words &words)
{
    if (words.size() == 1)
        return listDevices();
    if (words.size() == 3 && (words[2] == "up" || words[2] == "down") && !kernel.device(words[1]))
        return fail("ifconfig: " + words[1] + ": no such device; ifconfig alone lists them");
    if (words.size() == 3 && words[2] == "up")
        return check(kernel.ifUp(words[1]), "ifconfig: " + words[1]);
    if (words.size() == 3 && words[2] == "down")
        return check(kernel.ifDown(words[1]), "ifconfig: " + words[1]);
    fail("usage: ifconfig [DEVICE up|down]");
}

void Shell::listDevices()
{
    rtnl_lock();
    for (NetDevice *dev = netdev_next(nullptr); dev; dev = netdev_next(dev)) {
        out << std::left << std::setw(8) << dev->name << std::right << (dev->flags & IFF_UP_ ? " up    " : " down  ");
        out << std::hex << std::setfill('0');
        for (int i = 0; i < 6; i++)
            out << (i ? ":" : "") << std::setw(2) << int(dev->dev_addr[i]);
        out << std::dec << std::setfill(' ');
        const auto get_stats = dev->netdev_ops->get_stats;
        if (const NetStats *stats = get_stats ? get_stats(dev) : nullptr)
            out << "  received " << stats->rx_packets << ", errors " << stats->rx_errors << ", dropped "
                << stats->rx_dropped << "; sent " << stats->tx_packets << ", errors " << stats->tx_errors
                << ", dropped " << stats->tx_dropped;
        out << "\n";
    }
    rtnl_unlock();
}

void Shell::iwpriv(const Words &words)
{
    const std::string &device = words[1];
    if (!kernel.device(device))
        return fail("iwpriv: " + device + ": no such device; ifconfig lists them");
    if (words.size() == 2)
        return listPrivate(device);

    if (words.size() > 4) // a router's iwpriv would send only the first word
        return fail("iwpriv: one word, please: quote what has blanks in it, as in 'SSID=my net'");
    const std::string text = words.size() > 3 ? words[3] : "";
    const auto all = private_commands(kernel, device);
    const auto command = std::ranges::find(all, words[2], &PrivateCommand::name);
    if (command == all.end()) {
        const std::string name = words[2].substr(0, words[2].find('='));
        const auto has_it = [&](const Keyword &keyword) { return keyword.name == name; };
        for (const char *owner : {"set", "show"})
            if (keywords && std::ranges::any_of(keywords(owner), has_it))
                return fail("iwpriv: " + name + " belongs to iwpriv " + device + " " + owner);
        std::vector<std::string> names;
        std::ranges::transform(all, std::back_inserter(names), &PrivateCommand::name);
        return fail("iwpriv: " + device + " has no command " + words[2] + "; " +
                    meant(names, words[2], "iwpriv " + device + " lists them"));
    }
    if (text.empty() && command->takes_text && !command->gives_text)
        return listKeywords(device, words[2]);

    const std::size_t before = kernel.log.size();
    const PrivateAnswer answer = ::iwpriv(kernel, device, words[2], text);
    const bool answers = words[2] != "set" || is_query_command(text) || answer.result < 0;
    // After a successful "set" that changes a setting, only warnings are printed, not the log of each step.
    const auto matters = [&](const LogLine &line) {
        const bool warns = line.level == 2 && is_configuration_log(line);
        return answers ? line.level <= 1 : warns && line.text.find_first_not_of(' ') != std::string::npos;
    };
    for (std::size_t i = before; prints_driver_log && i < kernel.log.size(); i++)
        if (matters(kernel.log[i]))
            out << kernel.log[i].text << "\n";
    const std::string wrong = misspelling(device, words[2], text);
    if (!wrong.empty())
        return fail("iwpriv: " + device + ": " + words[2] + ": " + wrong);
    check(answer.result, "iwpriv: " + device + ": " + words[2] + (text.empty() ? "" : " " + text));
    if (!answer.text.empty())
        out << device << "  " << words[2] << ":" << answer.text << "\n";
}

void Shell::listPrivate(const std::string &device)
{
    const auto all = private_commands(kernel, device);
    if (all.empty())
        out << device << " has no commands of its own\n";
    for (const PrivateCommand &command : all)
        out << command.name << (command.takes_text ? " TEXT" : "") << (command.gives_text ? "  (answers)" : "") << "\n";
}

static std::vector<std::string> names_for(const std::string &device, const Keywords &keywords)
{
    const bool is_link = device.starts_with("apcli");
    std::vector<std::string> names;
    for (const Keyword &keyword : keywords)
        if (is_link ? keyword.for_links : keyword.for_networks)
            names.push_back(keyword.name);
    return names;
}

void Shell::listKeywords(const std::string &device, const std::string &command)
{
    const std::vector<std::string> names = names_for(device, keywords ? keywords(command) : Keywords());
    if (names.empty())
        return wrongUse("iwpriv");
    out << format_columns(names);
}

// Returns what is wrong with the keywords of a private command, or an empty text. The driver itself ignores a wrong
// keyword, or only returns "invalid argument".
std::string Shell::misspelling(const std::string &device, const std::string &command, const std::string &text)
{
    const Keywords all = keywords ? keywords(command) : Keywords();
    if (all.empty())
        return "";
    std::istringstream parts(text);
    for (std::string part; std::getline(parts, part, ',');) {
        const std::string name = part.substr(0, part.find_first_of("=: ", 1));
        const std::vector<std::string> names = names_for(device, all);
        const auto keyword = std::ranges::find(all, name, &Keyword::name);
        if (part.empty())
            continue;
        if (keyword == all.end()) {
            const std::string other = command == "set" ? "show" : "set";
            const Keywords others = keywords(other);
            if (std::ranges::find(others, name, &Keyword::name) != others.end())
                return name + " belongs to iwpriv " + device + " " + other;
            return "nobody knows " + name + "; " +
                   meant(names, name, "iwpriv " + device + " " + command + " lists all");
        }
        if (std::ranges::find(names, name) == names.end())
            return name + " is for " + (keyword->for_links ? "a link, such as apcli0" : "a network, such as vn0");
        if (command == "set" && part[name.size()] != '=' && name != "WscStop" && name != "WscGenPinCode")
            return name + " wants a value: " + name + "=...";
    }
    return "";
}

void Shell::insmod(const Words &words)
{
    if (words.size() > 1 && words[1] != module.name)
        return fail("insmod: " + words[1] + ": no such module; there is " + module.name);
    check(kernel.loadModule(module), std::string("insmod: ") + module.name);
}

void Shell::rmmod(const Words &words)
{
    if (words.size() > 1 && words[1] != module.name)
        return fail("rmmod: " + words[1] + " is not loaded");
    const int result = kernel.unloadModule();
    if (result == -T_ENOENT)
        return fail(std::string("rmmod: ") + module.name + " is not loaded");
    if (result == -T_EBUSY)
        return fail(std::string("rmmod: ") + module.name + " is in use: set its devices down first");
    out << module.name << " is gone and left nothing behind\n";
}

void write_log_time(std::ostream &out, u64 us)
{
    out << "[" << std::setw(5) << us / 1'000'000 << "." << std::setfill('0') << std::setw(6) << us % 1'000'000
        << std::setfill(' ') << "] ";
}

void Shell::dmesg(const Words &)
{
    for (const LogLine &line : kernel.log) {
        write_log_time(out, line.at_us);
        out << line.text << "\n";
    }
}

void Shell::station(const Words &words)
{
    const std::string &name = words[1], &verb = words[2];
    std::unique_ptr<air::Station> &found = stations[name];
    if (!found)
        found = std::make_unique<air::Station>(air, name, air::Address{0x02, 0x57, 0xA0, 0, 0, u8(stations.size())});

    const std::size_t more = words.size() - 3;
    if (verb == "join" && more)
        return join(*found, words[3], more > 1 ? words[4] : "");
    if ((verb == "push" && more == 1) || (verb == "pin" && more == 2))
        return setUp(*found, words[3], more > 1 ? words[4] : "");
    if (verb == "ping" ? more > 1 : verb != "leave" || more)
        return wrongUse("station");
    if (!found->joined())
        return fail("station: " + name + " is in no network");
    if (verb == "leave")
        return found->leave();
    more ? ping(*found, words[3]) : ping(*found);
}

static constexpr u16 NOBODY = 0xFFFF; // Station::status if no access point responded

static bool isProtected(std::span<const u8> elements)
{
    return !air::findSecurityElement(elements, true).empty() || !air::findSecurityElement(elements, false).empty();
}

void Shell::join(air::Station &station, const std::string &ssid, const std::string &passphrase)
{
    if (station.joined())
        station.leave();
    station.supplicant = passphrase.empty() ? nullptr : std::make_unique<air::Passphrase>(passphrase);
    const bool joined = station.join(ssid), is_open = !isProtected(station.apElements());
    if (station.status != NOBODY && is_open && station.isApEncrypted()) {
        if (joined) // a station without the key may associate, but exchanges no data
            station.leave();
        return fail("station: " + station.name() + ": " + ssid + " uses WEP, which this station does not support");
    }
    if (!joined && !passphrase.empty() && station.status != NOBODY && is_open)
        return fail("station: " + station.name() + ": " + ssid + " is open and wants no passphrase");
    if (!passphrase.empty() || station.status == NOBODY || is_open)
        return reportJoin(station, ssid, joined);
    if (joined) // with WPS, a station without a passphrase may associate, but can only exchange WPS messages
        station.leave();
    fail("station: " + station.name() + ": " + ssid + " wants a passphrase");
}

// Joins a network by WPS. pin: empty for push button, or the PIN that was entered at the access point.
void Shell::setUp(air::Station &station, const std::string &ssid, const std::string &pin)
{
    if (station.joined())
        station.leave();
    const std::optional<air::Credential> got = air::joinByWps(station, ssid, pin);
    if (got)
        return reportJoin(station, got->ssid, station.joined());
    fail("station: " + station.name() + ": " +
         (station.status == NOBODY ? "nobody answers for " + ssid
                                   : ssid + " gave it no key: " +
                                         (pin.empty() ? "nobody pushed its button, or two stations pushed theirs"
                                                      : "it expects another PIN or none")));
}

void Shell::reportJoin(const air::Station &station, const std::string &ssid, bool joined)
{
    if (joined) {
        out << station.name() << " is in " << ssid << " on channel " << int(station.channel())
            << (station.pairwise ? "\n" : ", without encryption\n");
        return;
    }
    constexpr u16 HANDSHAKE_TIMEOUT = 15;
    const bool wrong_key = station.state() == air::Station::State::Associated || station.deauth == HANDSHAKE_TIMEOUT;
    fail("station: " + station.name() + ": " +
         (wrong_key                  ? "the passphrase does not fit"
          : station.status == NOBODY ? "nobody answers for " + ssid
          : station.status           ? ssid + " refused it with status " + std::to_string(station.status)
                                     : ssid + " sent it away, reason " + std::to_string(station.deauth)));
}

// Sends a frame from the station to the network device of its access point, and another frame back. If the station is
// served by a simulated access point, pings the first host behind this access point instead.
void Shell::ping(air::Station &station)
{
    const auto serves = [&](const NetDevice *dev) {
        return std::ranges::equal(station.accessPoint(), std::span(dev->dev_addr, 6));
    };
    rtnl_lock();
    NetDevice *dev = netdev_next(nullptr);
    while (dev && !serves(dev))
        dev = netdev_next(dev);
    const std::string device = dev ? dev->name : "";
    rtnl_unlock();
    for (const auto &[ssid, neighbour] : neighbours)
        if (neighbour->ap.address() == station.accessPoint())
            return ping(station, air::Wire::name(neighbour->wire.all()[0]->ip));

    static constexpr u64 patience = 1'000'000, step = 100; // µs
    const u64 start = now_us();
    const auto arrives = [&](const auto &frames, const std::string &text) {
        while (now_us() < start + patience) {
            kernel.run(step);
            for (const auto &frame : frames())
                if (air::getNet16(frame, 12) == air::TEST_ETHERTYPE && air::text(frame) == text)
                    return true;
        }
        return false;
    };
    if (device.empty() || !station.sendMessage(station.accessPoint(), "ping") ||
        !arrives([&] { return kernel.takeReceivedFrames(device); }, "ping"))
        return fail("station: " + station.name() + ": nobody heard it");
    if (!kernel.send(device, air::buildEthernetFrame(station.address(), station.accessPoint(), "pong")) ||
        !arrives([&] { return station.takeReceivedFrames(); }, "pong"))
        return fail("station: " + station.name() + " heard no answer");
    out << device << " answered " << station.name() << " after " << (now_us() - start) / 1000.0 << " ms\n";
}

// Bridges the network devices that are up: all other devices send a received frame, unless the frame is addressed to
// the router or is an EAPOL frame.
void Shell::bridge()
{
    std::vector<std::string> up;
    std::vector<air::Address> own;
    rtnl_lock();
    for (NetDevice *dev = netdev_next(nullptr); dev; dev = netdev_next(dev))
        if (dev->flags & IFF_UP_) {
            up.push_back(dev->name);
            dev->priv_flags |= IFF_BRIDGE_PORT_;
            std::copy_n(dev->dev_addr, 6, own.emplace_back().begin());
        }
    rtnl_unlock();
    for (const std::string &from : up)
        for (const air::Bytes &frame : kernel.takeReceivedFrames(from)) {
            const bool is_ours =
                std::ranges::any_of(own, [&](auto &a) { return std::equal(a.begin(), a.end(), frame.begin()); });
            for (const std::string &to : up)
                if (to != from && !is_ours && air::getNet16(frame, 12) != air::EAPOL)
                    kernel.send(to, frame);
        }
}

// Pings a host behind a simulated access point, by ARP request and ICMP echo. The frames may also pass through the
// router and its client link.
void Shell::ping(air::Station &station, const std::string &name)
{
    const air::Wire::Host *host = nullptr;
    for (const auto &[ssid, neighbour] : neighbours)
        host = host ? host : neighbour->wire.findHost(name);
    if (!host)
        return fail("station: there is no host " + name + " next door");

    static constexpr u64 patience = 1'000'000, step = 100; // µs
    const air::Endpoint own{.address = station.address(),
                            .ip = {192, 168, host->ip[2], u8(200 + station.address()[5] % 50)}};
    const u64 start = now_us();
    const auto arrives = [&](u16 type, std::size_t at, u8 value) {
        while (now_us() < start + patience) {
            kernel.run(step);
            bridge();
            for (const air::Bytes &frame : station.takeReceivedFrames())
                if (air::getNet16(frame, 12) == type && frame.size() > at && frame[at] == value)
                    return frame;
        }
        return air::Bytes{};
    };
    constexpr std::size_t arp_operation = 21, arp_sender = 22, icmp_type = 34;
    station.takeReceivedFrames();
    station.send(air::buildArpFrame(1, own, *host));
    const air::Bytes found = arrives(air::ARP, arp_operation, 2);
    air::Endpoint to = *host;
    if (!found.empty()) {
        std::copy_n(found.begin() + arp_sender, 6, to.address.begin());
        station.send(air::buildIcmpEcho(own, to, false, std::array<u8, 4>{0, 1, 0, 1}));
    }
    if (found.empty() || arrives(air::IPV4, icmp_type, 0).empty())
        return fail("station: " + station.name() + " heard no answer");
    out << air::Wire::name(host->ip) << " answered " << station.name() << " after " << double(now_us() - start) / 1000.0
        << " ms\n";
}

Shell::RootApWithHosts::RootApWithHosts(air::Medium &air, u8 number, u8 channel, air::Network network)
    : ap(air, {0x02, 0x4E, 0x42, 0, 0, number}, channel, std::move(network)), wire(ap, u8(6 + number))
{
    wire.add("server");
    wire.add("printer");
}

void Shell::neighbour(const Words &words)
{
    const std::string &ssid = words[1], passphrase = words.size() > 3 ? words[3] : "";
    if (words[2] == "off") {
        if (!neighbours.erase(ssid))
            fail("neighbour: there is no " + ssid);
        return;
    }
    char *end = nullptr;
    const unsigned long channel = std::strtoul(words[2].c_str(), &end, 10);
    const bool exists = channel < 36 ? channel >= 1 && channel <= 14 : (channel - (channel > 144)) % 4 == 0;
    if (*end || !exists || channel > 177)
        return fail("neighbour: " + words[2] + " is no channel");
    if (!passphrase.empty() && passphrase.size() < 8)
        return fail("neighbour: a passphrase has 8 characters or more");
    auto &found = neighbours[ssid];
    found.reset(); // the old access point leaves before the new one with the same SSID begins
    found = std::make_unique<RootApWithHosts>(air, ++last_neighbour, u8(channel),
                                              air::Network{.ssid = ssid, .passphrase = passphrase});
    out << ssid << " is on channel " << channel << ", behind it";
    for (const auto &host : found->wire.all())
        out << " " << host->name << " (" << air::Wire::name(host->ip) << ")";
    out << "\n";
}

void Shell::wait(const Words &words)
{
    static const std::map<std::string, double> units = {{"us", 1}, {"ms", 1e3}, {"s", 1e6}, {"", 1e6}};
    const std::string &text = words[1];
    const std::size_t digits = std::min(text.find_first_not_of("0123456789."), text.size());
    const auto unit = units.find(text.substr(digits));
    char *end = nullptr;
    const std::string number = text.substr(0, digits);
    const double amount = std::strtod(number.c_str(), &end);
    if (number.empty() || *end || unit == units.end() || amount * unit->second > 1e12)
        return wrongUse("wait");
    kernel.run(u64(amount * unit->second));
}

void Shell::help(const Words &)
{
    for (const Command &command : commands)
        out << std::left << std::setw(60) << command.usage << std::right << command.does << "\n";
}

void Shell::exit(const Words &) { over = true; }
