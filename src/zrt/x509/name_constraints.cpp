// Whether a certificate's names lie where an authority above it allows (RFC 5280, 4.2.1.10). A
// name that can't be compared with a subtree of its type is refused: it may be the excluded one.
#include "zrt/core/ascii.h"
#include "zrt/x509/cursor.h"
#include "zrt/x509/host.h"
#include "zrt/x509/name.h"
#include "zrt/x509/oid.h"
#include "zrt/x509_extension.h"

namespace zrt::x509 {
namespace {

using std::string_view;

constexpr DerCall kWithin{"x509-general-name-within"};
constexpr DerCall kCheck{"x509-name-constraints-check"};

// Each kind of name answers nothing when the name or the base is malformed.
using Answer = std::optional<bool>;

// A wildcard stands for many names. To be permitted, all must be within the subtree; to be
// excluded, one suffices.
enum class Extent { kAll, kAny };

// A base that starts with a dot stands for the hosts below it, and so does the name of a wildcard.
Answer hostWithin(std::optional<string_view> host, string_view baseText, bool isWildcard = false) {
  bool strictly = baseText.starts_with('.');
  std::optional<string_view> base = dnsName(baseText.substr(strictly));
  if (!host || !base) return {};
  // With the base .example.test, the host example.test itself is outside. The wildcard
  // *.example.test, whose name is also example.test, is inside, since it covers only hosts below
  // that name.
  return isSubdomain(*host, *base) || ((!strictly || isWildcard) && ascii::equalFold(*host, *base));
}

// Asks first whether all that the pattern covers lies in the base, which settles a plain name too.
// Under kAny a wildcard gets a second chance: *.a.test isn't wholly within b.a.test, yet it covers
// that host, so an excluded b.a.test catches it. For .b.a.test the first answer stands, because
// the wildcard replaces one label and reaches nothing below b.a.test.
Answer dnsWithin(string_view text, string_view base, Extent extent) {
  std::optional<DnsPattern> pattern = dnsPattern(text);
  if (!pattern) return {};
  Answer all = hostWithin(pattern->name, base, pattern->wildcard);
  if (!all || *all || extent == Extent::kAll || base.starts_with('.')) return all;
  // hostWithin has answered and the base has no leading dot, so dnsName is known to accept this
  // text.
  return pattern->matches(*dnsName(base));  // Of all that a wildcard covers, just the base itself.
}

// The base has three forms: a mailbox matches itself, .b.test matches mailboxes on hosts below
// b.test, and b.test matches those on that very host but not on c.b.test. Local parts are compared
// exactly, domains without regard to case.
Answer mailboxWithin(string_view text, string_view base) {
  std::optional<Mailbox> name = splitMailbox(text);
  if (!name) return {};
  if (std::optional<Mailbox> only = splitMailbox(base)) {
    return name->local == only->local && ascii::equalFold(name->domain, only->domain);
  }
  if (base.starts_with('.')) return hostWithin(name->domain, base);
  std::optional<string_view> host = dnsName(base);
  if (!host) return {};
  return ascii::equalFold(name->domain, *host);
}

Answer addressWithin(string_view address, string_view base) {
  size_t size = address.size();
  if ((size != 4 && size != 16) || (base.size() != 8 && base.size() != 32)) return {};
  // The other address family is a plain no, not an error. The subtree still constrains addresses,
  // so an IPv6 name fails where only IPv4 subtrees are permitted.
  if (base.size() != 2 * size) return false;
  for (size_t i = 0; i < size; i++) {
    if ((address[i] ^ base[i]) & base[size + i]) return false;
  }
  return true;
}

// Switches on the name's type alone, so callers must first make sure that the base has the same
// type.
zx509result nameWithin(const zx509genname& name, const zx509genname& base, Extent extent,
                       Effort& effort) {
  auto verdict = [](Answer answer,
                    cstr mistake = "GeneralName or its constraint has an invalid value") {
    return answer ? valueIf(*answer) : kWithin.malformed(X509_ERROR_NAME_CONSTRAINTS, mistake);
  };
  string_view text = asText(name.Value), baseText = asText(base.Value);
  switch (name.Type) {
    case X509_NAME_EMAIL:
      return verdict(mailboxWithin(text, baseText), "rfc822Name or its constraint is malformed");
    case X509_NAME_DNS:
      return verdict(dnsWithin(text, baseText, extent));
    case X509_NAME_URI:
      return verdict(hostWithin(hostOfUri(text), baseText));
    case X509_NAME_IP:
      return verdict(addressWithin(text, baseText));
    case X509_NAME_DIRECTORY: {
      Name directory(effort);
      return directory.open(name.Value) ? directory.liesBelow(base.Value) : X509_ERROR;
    }
    default:
      return kWithin.fail(ZERR_UNSUPPORTED, X509_ERROR_NAME_CONSTRAINTS,
                          "the constrained GeneralName form has no RFC 5280 matching rules");
  }
}

class ConstraintChecker {
 public:
  ConstraintChecker(const zx509nameconstraints& constraints, Effort& effort)
      : constraints_(constraints), effort_(effort) {}

  // Both lists are read through before any name is compared, so a malformed subtree fails even a
  // certificate that has no name of its type. An empty subject is no name and is skipped.
  bool check(const zx509cert& cert) {
    zx509namecursor subject;
    if (!checkList(constraints_.HasPermitted, constraints_.Permitted) ||
        !checkList(constraints_.HasExcluded, constraints_.Excluded) ||
        !effort_.spend(2 * cert.Subject.Size + 2 * cert.Extensions.Size) ||
        !zrtX509NameInit(cert.Subject, &subject)) {
      return false;
    }
    if (subject.Rdns.Size != 0 && !checkName({X509_NAME_DIRECTORY, {}, cert.Subject})) return false;
    zx509gencursor altNames;
    zx509result found = zrtX509SubjectAltName(&cert, &altNames);
    // Email attributes of the subject count only if the extension is absent. One that lists
    // nothing but DNS names still turns this step off.
    if (found == X509_DONE) return checkMailAttributes(subject);
    return found == X509_VALUE && forAll(altNames, zrtX509GeneralNameRead,
                                         [&](const zx509genname& name) { return checkName(name); });
  }

 private:
  struct Position {
    bool constrained = false;  // There is a subtree of the name's type.
    bool inside = false;
  };

  static X509Failed failPeer(cstr message) {
    return kCheck.failPeer(X509_ERROR_NAME_CONSTRAINTS, message);
  }

  bool checkList(bool present, zx509subtreecursor list) {
    if (!present) return true;
    if (zrtDerDone(&list.Items)) {
      return failPeer("NameConstraints contains an empty GeneralSubtrees value");
    }
    return forAll(list, zrtX509SubtreeRead,
                  [&](const zx509subtree& subtree) { return effort_.spend(2 * subtree.Raw.Size); });
  }

  bool checkMailAttributes(zx509namecursor subject) {
    return forAll(subject, zrtX509NameRead, [&](const zx509nameattr& attribute) {
      return attribute.Oid != oid::kEmailAddress ||
             checkName({X509_NAME_EMAIL, {}, attribute.Value});
    });
  }

  bool checkName(const zx509genname& name) {
    Position excluded, permitted;
    if (constraints_.HasExcluded && !locate(name, constraints_.Excluded, Extent::kAny, excluded)) {
      return false;
    }
    if (excluded.inside) return failPeer("certificate name is within an excluded subtree");
    if (constraints_.HasPermitted &&
        !locate(name, constraints_.Permitted, Extent::kAll, permitted)) {
      return false;
    }
    return !permitted.constrained || permitted.inside ||
           failPeer("certificate name is outside all permitted subtrees");
  }

  // Returns false only if the comparison failed; where the name lies is told through position. A
  // match doesn't end the walk, so a later subtree that can't be compared still refuses the name.
  // Effort is spent before the type is looked at, so skipped subtrees cost something too.
  bool locate(const zx509genname& name, zx509subtreecursor list, Extent extent,
              Position& position) {
    return forAll(list, zrtX509SubtreeRead, [&](const zx509subtree& subtree) -> bool {
      if (!effort_.spend(2 * subtree.Raw.Size + name.Value.Size)) return false;
      if (subtree.Base.Type != name.Type) return true;
      // Checked after the type, so a distance on a subtree of another type doesn't stop this name.
      if (subtree.HasMinimum || subtree.HasMaximum) {
        return kCheck.fail(ZERR_UNSUPPORTED, X509_ERROR_NAME_CONSTRAINTS,
                           "non-default GeneralSubtree distance is not supported");
      }
      zx509result within = nameWithin(name, subtree.Base, extent, effort_);
      position.constrained = true;
      position.inside |= within == X509_VALUE;
      return within != X509_ERROR;
    });
  }

  const zx509nameconstraints& constraints_;
  Effort& effort_;
};

}  // namespace

bool checkNameConstraints(const zx509nameconstraints& constraints, const zx509cert& cert,
                          Effort& effort) {
  if (!constraints.HasPermitted && !constraints.HasExcluded) return refuse();
  return ConstraintChecker(constraints, effort).check(cert);
}

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

// Asks for kAll, so a wildcard gets a yes only if everything it covers is within the base. Names
// of different types get a no, even of forms that have no matching rules.
zx509result zrtX509GeneralNameWithin(const zx509genname* name, const zx509genname* base) {
  if (!name || !base || !isValid(name->Value) || !isValid(base->Value)) return refuse();
  Effort effort(kWithin, X509_ERROR_NAME_CONSTRAINTS);
  return name->Type == base->Type ? nameWithin(*name, *base, Extent::kAll, effort) : X509_DONE;
}

bool zrtX509NameConstraintsCheck(const zx509nameconstraints* constraints, const zx509cert* cert) {
  if (!constraints || !cert) return refuse();
  Effort effort(kCheck, X509_ERROR_NAME_CONSTRAINTS);
  return checkNameConstraints(*constraints, *cert, effort);
}
