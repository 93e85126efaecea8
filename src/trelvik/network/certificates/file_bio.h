#pragma once

#include "trelvik/network/certificates/openssl.h"

class o_file;
class ri_file;

// Lets OpenSSL's PEM readers and writers work on file objects. The file stays the caller's and must
// outlive the BIO. Its failures show as short counts, and stay in its last error.
namespace Network {

// Each is null when OpenSSL cannot make the BIO.
BioPtr AllocBio(const BIO_METHOD* method);
// Reads from the file's position on. After a line, that stands right behind it.
BioPtr File2Bio(ri_file& file);
BioPtr OFile2Bio(o_file& file);

}  // namespace Network
