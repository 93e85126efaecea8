#include "libvornik/archive/state/admission.h"

#include "libkiv_io/log.h"
#include "libvornik/archive/state/keys.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/engine/io.h"

int archive_check_write_allowed(archive* ar) {
  if (const int error = archive_get_write_error(ar)) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: archive write disallowed by previous error: %d %s", ar->io->id,
            error, ar_strerror(error));
    return error;
  }
  if (ar_is_readonly(ar)) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: can't write to read-only archive", ar->io->id);
    return AR_ERR_READ_ONLY;
  }
  if (ar->keys->alg() != AR_ENCR_NONE) {
    ar_key_ref key;
    if (const int result = archive_encr_get_key(ar, ar->keys->current_id(), &key)) return result;
  }
  return ar->pending_upgrade != nullptr ? ar->pending_upgrade(ar) : 0;
}
