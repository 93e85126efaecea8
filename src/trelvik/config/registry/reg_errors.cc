#include "trelvik/config/registry/reg_errors.h"

#include <utility>

#include "trelvik/core/texts.h"

namespace Common {
namespace {

constexpr std::pair<ErrorCode, TextFromMessageFile> kTexts[] = {
    {kRegNotSupported, TEXT_REG_ERROR_LX_OPERATION_IS_NOT_SUPPORTED},
    {kRegWrongRoot, TEXT_REG_ERROR_LX_WRONG_ROOT},
    {kRegFailedToReadValue, TEXT_REG_ERROR_LX_FAILED_TO_READ_VALUE},
    {kRegBadValueType, TEXT_REG_ERROR_LX_BAD_VALUE_TYPE},
    {kRegAccessToDeletedItem, TEXT_REG_ERROR_LX_ACCESS_TO_DELETED_ITEM},
    {kRegDeletedEntry, TEXT_REG_ERROR_LX_DELETED_KEY_ITR_DEREF},
    {kRegFailedToCreateDir, TEXT_REG_ERROR_LX_FAILED_TO_CREATE_DIR},
    {kRegFailedToRemoveTag, TEXT_REG_ERROR_LX_FAILED_TO_REMOVE_TAG},
    {kRegSubkeyNotFound, TEXT_REG_ERROR_LX_SUBKEY_NOT_FOUND},
    {kRegValueNotFound, TEXT_REG_ERROR_LX_VALUE_NOT_FOUND},
};

}  // namespace

Error RegistryError(const LineTag& tag, ErrorCode code, std::initializer_list<ErrorField> fields) {
  for (const auto& [known, text] : kTexts) {
    if (known == code) return Error(tag, code, text, fields);
  }
  return Error(tag, code, {}, fields);
}

}  // namespace Common
