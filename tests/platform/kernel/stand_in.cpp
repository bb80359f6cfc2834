// Until the rest of the kernel is here.
#include "platform/kernel/internal.h"
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <cxxabi.h>
namespace kern {
namespace detail { int pci_plug(Card &); void pci_unplug(int); }
static Kernel *running; static u32 irqs_off; int line_raised[64]; u64 spent;
Kernel &kernel() { return *running; }
void set_irq_line(int line, bool raised) { line_raised[line] = raised; }
Kernel::Kernel(Options o) { running = this; detail::memory_part.boot(o); detail::pci_part.boot(o); }
Kernel::~Kernel() { detail::pci_part.shutdown(); detail::memory_part.shutdown(); }
int Kernel::plug(Card &c) { int s = detail::pci_plug(c); detail::pci_probe_new(s); return s; }
void Kernel::unplug(int s) { detail::pci_unplug(s); }
Ledger Kernel::ledger() const { Ledger l{}; detail::memory_part.count(l); detail::pci_part.count(l); return l; }
std::string Kernel::describe(const Ledger &) const { std::string s; detail::memory_part.describe(s); detail::pci_part.describe(s); return s; }
void fault(const char *t, ...) { va_list a; va_start(a, t); vfprintf(stderr, t, a); va_end(a); fputc('\n', stderr); abort(); }
bool irqs_disabled() { return irqs_off; }
u32 local_irq_save() { return irqs_off++; }
void local_irq_restore(u32 s) { irqs_off = s; }
void might_sleep(const char *what) { if (irqs_off) fault("%s sleeps", what); }
void spend_ns(u32 ns) { spent += ns; }
namespace detail {
void memory_ends(const void *, std::size_t) {}
bool fails(u64 Faults::*n, u64 Faults::*c) { Faults &f = running->faults; if (c) f.*c += 1; return f.*n && --(f.*n) == 0; }
std::string symbol(const void *a) { Dl_info i; char b[32]; if (!dladdr(a, &i) || !i.dli_sname) return "?"; int st; char *d = abi::__cxa_demangle(i.dli_sname, 0, 0, &st); snprintf(b, 32, "+0x%lx", (long)((char *)a - (char *)i.dli_saddr)); std::string s = std::string(d ? d : i.dli_sname) + b; free(d); return s; }
}
}
