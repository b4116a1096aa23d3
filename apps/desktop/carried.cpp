#include "desktop/carried.h"

#include "base/product.h"

// Puts a file into the program, under a name of the linker's.
#define QZ_CARRY(name, file)                                                                    \
    asm(".pushsection .rodata\n" #name ":\n.incbin \"" file "\"\n" #name "_end:\n.popsection"); \
    extern "C" const std::uint8_t name[], name##_end[]

QZ_CARRY(qz_carried_keeper, QZ_CARRIED "/q-clipboard-keeper");
QZ_CARRY(qz_carried_manager, QZ_CARRIED "/q-service-manager");
QZ_CARRY(qz_carried_service, QZ_CARRIED "/q-service");
QZ_CARRY(qz_carried_icon, QZ_ICON);

namespace qz::desktop {

install::Carried carried() {
    return {.programs = {{product::clipboard_keeper.name(), {qz_carried_keeper, qz_carried_keeper_end}},
                         {product::service_manager.name(), {qz_carried_manager, qz_carried_manager_end}},
                         {product::service.name(), {qz_carried_service, qz_carried_service_end}}},
            .icon = as_text({qz_carried_icon, qz_carried_icon_end})};
}

}  // namespace qz::desktop
