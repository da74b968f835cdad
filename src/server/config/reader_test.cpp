/*
 * Feeds whole configurations through parseConfig() and looks at the outcome: the message for a
 * mistaken one, the finished records for a good one. The small builders wrap a few members in the
 * least that is needed around them, so that each case shows just what it is about. No file is
 * read, as the text is passed in directly.
 */
#include "server/config/config.h"
#include "testing/test.h"
#include "zrt/json.h"

namespace cvn {
namespace {

using zrt::test::takeText;

// With single quotes for double ones.
ConfigRef parse(std::string text, Problem& problem) {
  // Spares the cases below from escaping each double quote. A text therefore cannot contain a
  // single quote of its own.
  std::replace(text.begin(), text.end(), '\'', '"');
  // The path only sets the directory for relative names, "/srv/site"; "source" is what a parse
  // failure calls the text.
  return parseConfig(text, "/srv/site/cvn.json", "source", problem);
}

std::string withServer(std::string members) { return "{'services': [{" + members + "}]}"; }
// Port 443 is also the default of "port_tls", so turning TLS on without another address or port
// makes the two listeners collide.
std::string withHttp(std::string members) {
  return withServer("'class': 'http', 'name': 'a', 'port': 443, " + members);
}
// The empty "services" is valid, so the outcome hangs on the "acme" members alone.
std::string withAcme(std::string members) { return "{'services': [], 'acme': {" + members + "}}"; }

// Each text is meant to fail at one particular check, so whatever is checked earlier has to pass.
// The two servers named "a", for instance, have classes that can do without a port, or the missing
// port would be reported instead of the name.
TEST(ConfigReader, NamesTheFirstMistake) {
  for (const auto& [text, message] : std::initializer_list<std::pair<std::string, std::string>>{
           {"[]", "parse 'source' failed: root expect object"},
           {"{\n'a': 1,}", "(line 2, column 8)"},
           {"{}", "field 'services' expect array"},
           {"{'engine': {'workers': -1}}",
            "field 'engine.workers' expect integer in range 0..1024"},
           {"{'services': [1]}", "field 'services[0]' expect object"},
           {"{'services': [{'class': 'app', 'name': 'a'}, {'class': 'custom', 'name': 'a'}]}",
            "duplicate server name 'a'"},
           {withServer("'class': 'ftp'"), "field 'class' must be http/app/ws/tcp/udp/custom"},
           {withServer("'class': 'ws', 'name': ''"), "field 'name' required"},
           {withServer("'class': 'ws', 'name': 'a', 'port': 80.0"),
            "field 'port' expect int (server 'a')"},
           {withServer("'class': 'app', 'name': 'a', 'port': 65536"),
            "field 'port' required (1-65535 or 0 (auto)) for class 'app'"},
           {withServer("'class': 'udp', 'name': 'a', 'recv_limit': 65536"),
            "field 'recv_limit' exceeds UDP datagram limit 65535"},
           {withServer("'class': 'udp', 'name': 'a', 'port': 1, 'tls': true"),
            "field 'tls' not supported on udp"},
           {withHttp("'tls': true, 'ip_tls': '0.0.0.0'"),
            "plain and tls listeners for server 'a' must use different endpoints"},
           {withHttp("'tls': true, 'port_tls': 69979"), "field 'port_tls' out of range (1-65535)"},
           {withHttp("'backlog': -1"), "field 'backlog' out of range"},
           {withHttp("'path': null"), "field 'path' expect string"},
           {withHttp("'host_default': {'name': ''}"),
            "host_default field 'name' must not be empty"},
           {withHttp("'hosts': [{}]"), "field 'hosts[0].name' required"},
           {withHttp("'hosts': [{'name': 'default'}]"), "duplicate host name 'default'"},
           {withHttp("'hosts': [{'name': 'b'}]"),
            "virtual host 'b' requires non-empty field 'host'"},
           {withAcme("'check_time': '24:00'"),
            "acme.check_time expect HH:MM (00:00-23:59), got '24:00'"},
           {withAcme("'directories': [{'url': 'u', 'eab_kid_file': 'k'}]"),
            "acme.directories['u']: eab_kid_file/eab_hmac_file must appear in pair"},
           {withAcme("'directories': [{'url': 'u'}, {'url': 'u'}]"),
            "acme.directories: duplicate url u"},
           {withAcme("'directory': 'u', 'check_time': '7:05'"),
            "acme.dns_key_file required (dns-01)"},
           {withAcme("'directory': 'u', 'dns_key_file': 'k', 'certs': [{'name': 'n', 'out_dir': "
                     "'o', 'domains': ['a', 1]}]"),
            "acme certs[n].domains[1] expect string"},
           {withAcme("'directory': 'u', 'dns_key_file': 'k', 'certs': [{'name': 'n', 'out_dir': "
                     "'o', 'domains': ['']}]"),
            "acme certs[n].domains[0] is empty"},
           {withAcme("'directory': 'u', 'dns_key_file': 'k', 'certs': [{'name': 'n', 'out_dir': "
                     "'o', 'domains': ['a']}, {'name': 'm', 'out_dir': 'p', 'domains': ['A']}]"),
            "acme certs[n] and certs[m] have the same first domain A"}}) {
    Problem problem;
    EXPECT_FALSE(parse(text, problem)) << text;
    // Searches for a part, because the message may go on, as with the name of the server.
    EXPECT_NE(std::string_view(problem.text()).find(message), std::string::npos) << problem.text();
  }
}

TEST(ConfigReader, ResolvesNamesAndLeavesTheRestToScripts) {
  Problem problem;
  // One server of class "custom" covers the precedence of "host_default", the resolving of names
  // and the leftovers. Host "b" is there to show what a further host does not get from the server.
  ConfigRef config = parse(
      "{'x': 1, 'services': [{'class': 'custom', 'name': 'a', 'port': 5, 'path': 'first', "
      "'devfile': '../a.c', 'dev_inc': 'i ; /j;',"
      "'host_default': {'path': 'second', 'y': 2}, 'hosts': [{'name': 'b', 'tls_key': '/k', "
      "'path': ''}]}]}",
      problem);
  ASSERT_TRUE(config) << problem.text();
  CVN_ServerInfo& server = config->servers[0];
  // "second" from "host_default" has replaced the server's "first".
  EXPECT_STREQ(server.DefaultHost->Path, "/srv/site/second");
  // Said by the server alone, and so left standing in its default host.
  EXPECT_STREQ(server.DefaultHost->DevFile, "/srv/a.c");
  // Each folder is resolved by itself; the blanks and the last semicolon are gone.
  EXPECT_STREQ(server.DefaultHost->DevInc, "/srv/site/i;/j");
  ASSERT_EQ(server.HostCount, 1u);
  EXPECT_EQ(server.Hosts[0]->Server, &server);
  EXPECT_STREQ(server.Hosts[0]->TlsKey, "/k");
  // Empty stays empty and does not become "/srv/site".
  EXPECT_STREQ(server.Hosts[0]->Path, "");
  // The server's "devfile" is for its default host, not for this one.
  EXPECT_EQ(server.Hosts[0]->DevFile, nullptr);
  auto json = [](const zvalue* value) { return takeText(zrtJsonStringify(value, false, nullptr)); };
  // "services" has left the root. "port" remains because this class does not read it, while "path"
  // was taken from "host_default".
  EXPECT_EQ(json(config->root.get()) + json(server.Custom) + json(server.DefaultHost->Custom),
            R"({"x":1}{"port":5}{"y":2})");
}

}  // namespace
}  // namespace cvn
