/* X.509 certificates (RFC 5280), all of it. x509_cert.h says what the functions have in common. */
#ifndef ZRT_X509_H
#define ZRT_X509_H

#include "zrt/x509_cert.h"
#include "zrt/x509_crl.h"
#include "zrt/x509_extension.h"
#include "zrt/x509_name.h"
#include "zrt/x509_path.h"
#include "zrt/x509_store.h"

#endif
