// What the files of this program do for each other. An int that a function gives is 0 or an archive
// code.
#pragma once

#include <libkiv_io/file.h>
#include <libkiv_io/local_file.h>
#include <libvornik/archive.h>
#include <libvornik/slice.h>

#include <string>

// open.cc. `where` holds STORE and, for the storage service, CERTIFICATE and AUTHORITIES.
int OpenStore(char** where, ar_io_dir** dir, ar_error* error);
int OpenArchive(archive* ar, ar_io_dir* dir, const std::string& what, ar_error* error);
int Unlock(archive* ar, const char* password);

// backup.cc
int BackUp(archive* ar, const std::string& folder, bool anyway);

// store.cc: makes the open slice show what is in this open folder, whose name is for messages.
int StoreAll(archive* ar, const kiv_co_file& folder, const std::string& name);

// restore.cc. `number` is that of the backup, or null for the last one.
int Restore(archive* ar, std::string folder, const char* number);

// upkeep.cc
int ListBackups(archive* ar);
int Verify(archive* ar);
int Prune(archive* ar, uint32_t kept);

// attributes.cc: what is kept of a file besides its bytes.
enum Kind : uint8_t { kFile = 0, kFolder = 1, kLink = 2, kNotKept };  // The types of items.
Kind KindOf(uint32_t mode);
// Tells whether a file has changed. An item's user value begins with it; owner and group follow.
std::string Attributes(const kiv_stat& status);
kiv_sys_result GiveBack(const char* path, Kind kind, const std::string& user_value);

// main.cc. One bad file stops no backup, but it is told, and the program fails in the end.
extern bool all_well;
int Skip(const std::string& path, kiv_sys_result failure);  // Gives 0.
// The first failure is the one that counts.
inline int First(int result, int later) { return result < 0 ? result : later; }
