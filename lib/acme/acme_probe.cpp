// The library's public calls for the Python tests: a command a line, with tabs between its words,
// and an answer a line. The test is also the DNS provider, which is asked in lines of its own.
#include <iostream>
#include <map>
#include <sstream>
#include <thread>
#include <vector>

#include "zacme.h"

namespace {

using Words = std::vector<std::string>;

// Filled by the set command and kept for all later commands, so a test sets its values once and
// changes only what differs.
std::map<std::string, std::string> gSettings;
zacmeclient* gClient;
// Given to clients made by create; obtain runs without it.
zcancel* gCancel = zrtCancelCreate();
// Assigning a new thread first joins the old one, and so does the end of the program.
std::jthread gCanceller;
std::string gResult;

// Looks before indexing, because indexing alone would insert an empty entry and turn an unset name
// into an empty text. The pointer is good until that setting changes.
cstr setting(cstr name) { return gSettings.count(name) ? gSettings[name].c_str() : nullptr; }
uint64 number(cstr name) { return setting(name) ? std::stoull(setting(name)) : 0; }
zstrview view(const std::string& text) { return {text.data(), text.size()}; }

// Runs in the middle of an order and reads its reply from the same input as the commands, so the
// test must answer before it sends another command. The endl flushes the question; without it both
// sides could wait for each other.
bool ask(cstr verb, zstrview name, zstrview value) {
  std::cout << verb << '\t' << std::string_view(name.Data, name.Size) << '\t'
            << std::string_view(value.Data, value.Size) << std::endl;
  std::string reply;
  std::getline(std::cin, reply);
  // The reply also counts as a yes. The order goes on, and the request to cancel reaches it about
  // 200 ms later from another thread, as this one has to return.
  if (reply == "cancel") {
    gCanceller = std::jthread([] {
      zrtSleep(200);
      zrtCancelRequest(gCancel);
    });
  }
  return reply == "yes" || reply == "cancel";
}

const zacmednsprovider kAsking{
    .sId = "test",
    .Add = [](zacmednsprovider*, zstrview name, zstrview txt) { return ask("add", name, txt); },
    .Remove = [](zacmednsprovider*, zstrview name,
                 zstrview txt) { return ask("remove", name, txt); }};

// Handles create, obtain and alternate, and takes every other verb as a plain issue with the
// current client. The domains only borrow the words, which outlive the call.
bool order(const std::string& verb, const Words& names) {
  std::vector<zstrview> domains;
  for (const std::string& name : names) domains.push_back(view(name));
  zacmeaccountconfig account{
      setting("url"), setting("account"), {setting("kid"), setting("hmac")}, setting("email")};
  cstr resolver = setting("resolver");
  if (!resolver) std::abort();  // The default ones are on the Internet.
  uint32 patience = number("patience");
  zacmeissuegrant grant{};
  // Only obtain passes this on to be changed, so the other orders answer 1.
  bool done, renewed = true;
  if (verb == "create") {
    zacmeclientconfig config{&account, setting("roots"), nullptr,        0,      &resolver, 1,
                             patience, number("budget"), setting("key"), gCancel};
    // The old client goes first, so after a failed create there is none, as gClient then holds
    // null.
    zrtAcmeClientDestroy(gClient);
    return (gClient = zrtAcmeClientCreate(&config)) && (gResult = gClient->sKid, true);
  } else if (verb == "obtain") {
    zacmeobtainconfig config{&account, setting("roots"), nullptr, 0, &resolver, 1, patience};
    config.sStoreRoot = setting("store");
    config.iRenewalDays = number("days");
    done = zrtAcmeObtain(&config, domains.data(), domains.size(), &kAsking, &grant, &renewed);
  } else {
    done = zrtAcmeClientIssueEx(gClient, domains.data(), domains.size(), &kAsking,
                                verb == "alternate", &grant);
  }
  // Copies the texts into the answer, such as 1, the chain and the key with tabs between, before
  // the grant is released below.
  if (done) gResult = std::to_string(renewed) + '\t' + grant.sFullchainPem + '\t' + grant.sKeyPem;
  zrtAcmeGrantUnit(&grant);
  return done;
}

// Takes a method, a URL and an optional body. The response starts zeroed because it is released
// even if the exchange never ran.
bool request(const Words& words) {
  zacmehttp http;
  zacmehttpresponse response{};
  zstrview body = words.size() > 2 ? view(words[2]) : zstrview{};
  bool done =
      zacmeHttpInit(&http, nullptr, setting("roots"), number("timeout")) &&
      zacmeHttpExchange(&http, words[0].c_str(), words[1].c_str(), nullptr, body, &response);
  if (done) {
    // A missing link becomes an empty word, since a null pointer can't be added to a string, and
    // the body stays the third word.
    gResult = std::to_string(response.iStatus) + '\t' + (response.sLink ? response.sLink : "") +
              '\t' + response.sBody;
  }
  zacmeHttpResponseUnit(&response);
  zacmeHttpUnit(&http);
  return done;
}

// Asks a DNS server on this machine, at the port in the first word, for the name in the second.
// There is room for two values, and the texts a and b are answered as one line with a tab between.
bool queryTxt(const Words& words) {
  zacmednstxt dns;
  char values[2][256];
  size_t count = 0;
  bool done = zacmeDnsTxtInit(&dns, nullptr) &&
              zacmeDnsTxtQuery(&dns, "127.0.0.1", std::stoi(words[0]), words[1].c_str(), values,
                               std::size(values), &count);
  for (size_t i = 0; done && i < count; i++) gResult += (i ? "\t" : "") + std::string(values[i]);
  zacmeDnsTxtUnit(&dns);
  return done;
}

bool run(const std::string& verb, const Words& words) {
  auto word = [&](size_t index) { return words.at(index).c_str(); };
  // The comma makes the result true whatever was stored. A name without a value is stored as empty
  // text, which setting() returns as a non-null pointer.
  if (verb == "set") return gSettings[words[0]] = words.size() > 1 ? word(1) : "", true;
  if (verb == "request") return request(words);
  if (verb == "txt") return queryTxt(words);
  if (verb == "rollover") return zrtAcmeClientRollover(gClient, word(0), setting("store"));
  if (verb == "revoke") return zrtAcmeClientRevoke(gClient, word(0), std::stoi(word(1)));
  if (verb == "deactivate") return zrtAcmeClientDeactivate(gClient);
  return order(verb, words);
}

// A line feed inside a word travels as a form feed.
std::string swapped(std::string text, char from, char to) {
  for (char& c : text) c = c == from ? to : c;
  return text;
}

}  // namespace

// Answers one line for each command until the input ends. Form feeds become line feeds only after
// the line is read, so a whole PEM text fits in one word. The loop's last step clears the result
// and the error, so neither reaches the next command.
int main() {
  for (std::string line, verb; std::getline(std::cin, line); gResult.clear(), zrtClearError()) {
    std::istringstream fields(swapped(line, '\f', '\n'));
    std::getline(fields, verb, '\t');
    Words words;
    for (std::string word; std::getline(fields, word, '\t');) words.push_back(word);
    bool done = run(verb, words);
    // An error replaces whatever result the command had built, and makes the answer failed even if
    // the command returned true.
    if (zrtGetError()) gResult = zrtErrorMessage(zrtGetError());
    // A success leaves no error behind.
    std::cout << (done && !zrtGetError() ? "ok\t" : "failed\t") << swapped(gResult, '\n', '\f')
              << std::endl;
  }
  zrtAcmeClientDestroy(gClient);
}
