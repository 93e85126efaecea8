#include "trelvik/file/dir.h"

#include <utility>

namespace {

template <class Object>
std::unique_ptr<Object> Own(Object* object) {
  return std::unique_ptr<Object>(object);
}

Common::Error Unsupported(const Common::LineTag& tag) { return FileError(tag, kFileUnsupported); }

}  // namespace

// --- i_dir ---

std::unique_ptr<i_file> i_dir::OpenI(entry_ref entry, lock_mode locks) {
  return Own(DoOpenI(entry, locks));
}

std::unique_ptr<i_dir> i_dir::OpenDir(entry_ref entry) { return Own(DoOpenDir(entry)); }

std::unique_ptr<i_dir> i_dir::OpenDirOfFile(Common::StringView& name) {
  return Own(DoOpenDirOfFile(name));
}

std::unique_ptr<i_dir> i_dir::OpenSpecialDir(file_type folder) {
  return Own(DoOpenSpecialDir(folder));
}

i_dir* i_dir::DoOpenSpecialDir(file_type) {
  last_error = Unsupported(LINE_TAG);
  return nullptr;
}

std::unique_ptr<rio_dir> i_dir::OpenRIODir() { return nullptr; }

void i_dir::GetDriveSize(int64_t& total, int64_t& free, int64_t& available) {
  total = free = available = 0;
  last_error = Unsupported(LINE_TAG);
}

void i_dir::GetVolumeLabel(std::span<char16_t> label) {
  if (!label.empty()) label.front() = u'\0';
  last_error = Unsupported(LINE_TAG);
}

void i_dir::IOCTL(ioctl_argument&) { last_error = Unsupported(LINE_TAG); }

void i_dir::EnableNotification(notification*) { last_error = Unsupported(LINE_TAG); }

i_dir::located_entry i_dir::ResolveSymLinks(const file_identifier* identifier, uint32_t) {
  std::unique_ptr<i_dir> dir = OpenDir(u".");
  if (HasError() || !identifier) return {std::move(dir), nullptr};
  if (auto clone = identifier->Clone()) return {std::move(dir), std::move(clone)};
  last_error = FileError(LINE_TAG, kFileOutOfMemory);
  return {};
}

void i_dir::notification::AddRef() { ++references_; }

void i_dir::notification::Release() {
  if (--references_ == 0) delete this;
}

// --- si_dir ---

std::unique_ptr<si_file> si_dir::OpenI(entry_ref entry, lock_mode locks) {
  return Own(DoOpenI(entry, locks));
}

std::unique_ptr<si_dir> si_dir::OpenDir(entry_ref entry) { return Own(DoOpenDir(entry)); }

std::unique_ptr<si_dir> si_dir::OpenDirOfFile(Common::StringView& name) {
  return Own(DoOpenDirOfFile(name));
}

std::unique_ptr<si_dir> si_dir::OpenSpecialDir(file_type folder) {
  return Own(DoOpenSpecialDir(folder));
}

si_dir* si_dir::DoOpenSpecialDir(file_type) {
  last_error = Unsupported(LINE_TAG);
  return nullptr;
}

// --- ri_dir ---

std::unique_ptr<ri_file> ri_dir::OpenI(entry_ref entry, lock_mode locks) {
  return Own(DoOpenI(entry, locks));
}

std::unique_ptr<ri_dir> ri_dir::OpenDir(entry_ref entry) { return Own(DoOpenDir(entry)); }

std::unique_ptr<ri_dir> ri_dir::OpenDirOfFile(Common::StringView& name) {
  return Own(DoOpenDirOfFile(name));
}

std::unique_ptr<ri_dir> ri_dir::OpenSpecialDir(file_type folder) {
  return Own(DoOpenSpecialDir(folder));
}

ri_dir* ri_dir::DoOpenSpecialDir(file_type) {
  last_error = Unsupported(LINE_TAG);
  return nullptr;
}

// --- o_dir ---

void o_dir::CreateHardLink(Common::StringView, Common::StringView) {
  last_error = Unsupported(LINE_TAG);
}

void o_dir::CreateSymLink(Common::StringView, Common::StringView, file_type,
                          const file_access_internals*) {
  last_error = Unsupported(LINE_TAG);
}

void o_dir::CreateDeviceNode(Common::StringView, file_type, uint32_t, uint32_t, uint32_t) {
  last_error = Unsupported(LINE_TAG);
}

void o_dir::SetAccessRights(Common::StringView, const file_access_internals*) {
  last_error = Unsupported(LINE_TAG);
}

void o_dir::SetDOSAttributes(Common::StringView, uint32_t) { last_error = Unsupported(LINE_TAG); }

void o_dir::SetUnixPermissions(Common::StringView, uint32_t) { last_error = Unsupported(LINE_TAG); }

void o_dir::SetUnixOwner(Common::StringView, uint32_t, uint32_t) {
  last_error = Unsupported(LINE_TAG);
}

void o_dir::IOCTL(ioctl_argument&) { last_error = Unsupported(LINE_TAG); }

// --- rio_dir ---

std::unique_ptr<rio_dir> rio_dir::OpenDir(entry_ref entry) { return Own(DoOpenDir(entry)); }

std::unique_ptr<rio_dir> rio_dir::OpenDirOfFile(Common::StringView& name) {
  return Own(DoOpenDirOfFile(name));
}

std::unique_ptr<rio_dir> rio_dir::OpenSpecialDir(file_type folder) {
  return Own(DoOpenSpecialDir(folder));
}

rio_dir* rio_dir::DoOpenSpecialDir(file_type) {
  last_error = Unsupported(LINE_TAG);
  return nullptr;
}

std::unique_ptr<rio_dir> rio_dir::OpenRIODir() { return OpenDir(u"."); }

std::unique_ptr<rio_file> rio_dir::OpenOrCreate(Common::StringView, lock_mode,
                                                const file_access_internals*) {
  last_error = Unsupported(LINE_TAG);
  return nullptr;
}

bool rio_dir::NameLeadsTo(Common::StringView, const file_object&) {
  last_error = Unsupported(LINE_TAG);
  return false;
}

std::unique_ptr<ro_file> rio_dir::CreateO(Common::StringView name, lock_mode locks,
                                          const file_access_internals* access) {
  return Create(name, locks, access);
}

std::unique_ptr<ro_dir> rio_dir::OpenDirO(Common::StringView name) { return OpenDir(name); }

std::unique_ptr<ro_dir> rio_dir::OpenDirOfFileO(Common::StringView& name) {
  return OpenDirOfFile(name);
}

void rio_dir::IOCTL(ioctl_argument& request) { i_dir::IOCTL(request); }
