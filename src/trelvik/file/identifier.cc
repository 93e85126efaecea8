#include "trelvik/file/identifier.h"

#include <utility>

the_identifier::the_identifier(Common::String wide_name, std::string native_name)
    : names_(std::make_shared<Names>(Names{std::move(wide_name), std::move(native_name)})) {}

std::unique_ptr<file_identifier> the_identifier::Clone() const {
  return std::make_unique<the_identifier>(*this);
}
