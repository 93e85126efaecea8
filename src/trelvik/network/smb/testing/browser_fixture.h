#pragma once

#include <gmock/gmock.h>

#include <optional>

#include "trelvik/network/smb/browser_impl.h"
#include "trelvik/network/smb/testing/fake_helper.h"
#include "trelvik/network/testing/failures.h"

namespace TestSupport {

// A browser on a machine with a fake helper.
class BrowserFixture : public testing::Test {
 protected:
  LinuxEx::BaseHolder* Resolve(const Common::String& name,
                               const LinuxEx::Credentials* credentials = nullptr) {
    return browser_->ResolveHost(name, error_, nullptr, credentials);
  }

  std::string NameOf(LinuxEx::BaseHolder* holder) {
    Common::String name;
    return browser_->GetNameByHolder(holder, name) ? "(none)" : Common::ConvertToUtf8(name);
  }

  Lines Names(const LinuxEx::BaseBrowser::IteratorPtr& iterator) {
    if (iterator == nullptr) return {"(failed)"};
    Lines names;
    for (; iterator->GetHolder() != nullptr; iterator->Next()) {
      names.push_back(NameOf(iterator->GetHolder()));
    }
    return names;
  }

  FakeHelper helper_;
  LinuxEx::SmbMachine machine_ = helper_.Machine();
  std::optional<LinuxEx::SambaBrowserImpl> browser_{std::in_place, machine_};
  Common::Error error_;
};

}  // namespace TestSupport
