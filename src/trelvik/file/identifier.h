#pragma once

#include <memory>
#include <string>

#include "trelvik/core/text/string.h"

// An opaque, unchanging name of one entry. It means something only to the directory whose iterator
// made it. Clones may be used on different threads.
class file_identifier {
 public:
  virtual ~file_identifier() = default;
  virtual std::unique_ptr<file_identifier> Clone() const = 0;
};

// Names an entry by its text and by the back end's own bytes, which reach the entry even when they
// are no valid text.
class the_identifier final : public file_identifier {
 public:
  the_identifier(Common::String wide_name, std::string native_name);

  std::unique_ptr<file_identifier> Clone() const override;

  const Common::String& WideName() const { return names_->Wide; }
  const std::string& NativeName() const { return names_->Native; }

 private:
  struct Names {
    Common::String Wide;
    std::string Native;
  };

  std::shared_ptr<const Names> names_;
};
