/* A site with accounts. Who has registered and logged in sees what is in www/members, and can leave
 * a picture there. */
#include <sqlite3.h>
#include <stdlib.h>

#include "../site/web.h"

#define MONTH "2592000" /* seconds, after which one has to log in again */

static sqlite3* database;
static char* pictures; /* the folder */
static ztaskpool* pool;

/* The first value that a statement gives, or NULL. All threads share one connection, for a
 * statement at a time. Where several must succeed together, do as in site.c. */
static char* ask(const char* sql, const char* first, const char* second) {
  sqlite3_stmt* statement;
  sqlite3_mutex_enter(sqlite3_db_mutex(database));
  bool failed = sqlite3_prepare_v2(database, sql, -1, &statement, NULL) != SQLITE_OK;
  sqlite3_bind_text(statement, 1, first, -1, SQLITE_STATIC);
  sqlite3_bind_text(statement, 2, second, -1, SQLITE_STATIC);
  bool found = sqlite3_step(statement) == SQLITE_ROW;
  char* value = found ? zrtStrDup((cstr)sqlite3_column_text(statement, 0)) : NULL;
  if (sqlite3_finalize(statement) != SQLITE_OK || failed) {
    printf("%s: %s\n", sql, sqlite3_errmsg(database));
    zrtFree(value);
    value = NULL;
  }
  sqlite3_mutex_leave(sqlite3_db_mutex(database));
  return value;
}

/* ---- Passwords ---- */

static void writeHex(const uint8* data, char* text) {
  size_t size;
  zrtHexEncode(data, 32, text, 65, &size, 0);
}

static bool makeSecret(char* text) { return zrtSecureText(TEXT("0123456789abcdef"), text, 33, 32); }

/* Writes "ROUNDS:SALT:HASH", with the rounds and the salt of `like`. So a password is right if it
 * gives what is stored, and when computers are faster, new ones can have more rounds. */
static bool hashPassword(const char* password, const char* like, char* text) {
  unsigned rounds = 0;
  char salt[33] = "", hex[65];
  uint8 hash[32];
  sscanf(like, "%u:%32[^:]", &rounds, salt);
  bool hashed =
      zrtPbkdf2Sha256(password, strlen(password), salt, strlen(salt), rounds, hash, sizeof hash);
  if (hashed) writeHex(hash, hex), sprintf(text, "%u:%s:%s", rounds, salt, hex);
  return hashed;
}

static bool addMember(const char* name, const char* password) {
  char like[40] = "600000:", stored[120];
  if (!makeSecret(like + 7) || !hashPassword(password, like, stored)) return false;
  char* id =
      ask("INSERT INTO members (name, password) VALUES (?, ?) ON CONFLICT DO NOTHING RETURNING id",
          name, stored);
  bool added = id != NULL;
  zrtFree(id);
  return added;
}

/* After ten wrong passwords there is one try a minute. An unknown name takes as long as any. */
static bool isPasswordOf(const char* name, const char* password) {
  char hash[120];
  char* stored =
      ask("UPDATE members SET tries = tries + 1, tried = unixepoch() "
          "WHERE name = ? AND (tries < 10 OR tried < unixepoch() - 60) RETURNING password",
          name, NULL);
  bool right = hashPassword(password, stored ? stored : "600000:nobody", hash) &&
               secretIs(TEXT(hash), stored);
  if (right) ask("UPDATE members SET tries = 0 WHERE name = ?", name, NULL);
  zrtFree(stored);
  return right;
}

/* ---- Sessions ---- */

/* The database has only this of a cookie, so whoever reads it can't log in with that. */
static void hashCookie(zstrview cookie, char* text) {
  uint8 hash[32];
  zrtSha256(cookie.Data, cookie.Size, hash);
  writeHex(hash, text);
}

static CVN_RequestResult startSession(CVN_HttpReq* request, const char* name) {
  char secret[33], hash[65], cookie[140];
  if (!makeSecret(secret)) return refuse(request, 500, "no random numbers");
  hashCookie(TEXT(secret), hash);
  ask("INSERT INTO sessions (cookie, member) SELECT ?, id FROM members WHERE name = ?", hash, name);
  snprintf(cookie, sizeof cookie, "session=%s; Path=/; Max-Age=" MONTH "; HttpOnly; SameSite=Lax%s",
           secret, request->tls ? "; Secure" : "");
  return redirect(request, "/members/", "Set-Cookie", cookie);
}

static CVN_RequestResult endSession(CVN_HttpReq* request) {
  char hash[65];
  hashCookie(cookieOf(request, "session"), hash);
  ask("DELETE FROM sessions WHERE cookie = ?", hash, NULL);
  return redirect(request, "/", "Set-Cookie", "session=; Path=/; Max-Age=0");
}

/* The id of who asks, or 0. */
static int64 memberOf(CVN_HttpReq* request) {
  char hash[65];
  hashCookie(cookieOf(request, "session"), hash);
  char* id = ask("SELECT member FROM sessions WHERE cookie = ? AND started > unixepoch() - " MONTH,
                 hash, NULL);
  int64 member = id ? atoll(id) : 0;
  zrtFree(id);
  return member;
}

/* ---- Requests ---- */

/* These two run on a thread of the pool. Hashing a password takes a tenth of a second, so that
 * guessing is slow, and writing a file may take as long. */
static CVN_RequestResult enter(CVN_HttpReq* request) {
  zstrbuf form = {0};
  readBody(request, &form);
  char* name = fieldOf(zrtStrBufView(&form), "name");
  char* password = fieldOf(zrtStrBufView(&form), "password");
  zrtStrBufFree(&form);
  bool isNew = pathIs(request, "/register");
  size_t length = TEXT(name).Size;
  if (!length || length > 160 || !zrtUtf8Valid(TEXT(name), NULL) || TEXT(password).Size < 10) {
    refuse(request, 400, "The name is missing or too long, or the password too short.");
  } else if (isNew ? addMember(name, password) : isPasswordOf(name, password)) {
    startSession(request, name);
  } else {
    redirect(request, isNew ? "/#taken" : "/#wrong");
  }
  zrtFree(password);
  zrtFree(name);
  return CVN_OK;
}

/* The file's name is ours. A visitor's could lead out of the folder, or end in .html and so run its
 * scripts as if they were the site's. A .png is a picture or nothing, and may well be a JPEG. */
static CVN_RequestResult keepPicture(CVN_HttpReq* request) {
  char name[32];
  snprintf(name, sizeof name, "%lld.png", (long long)memberOf(request));
  char* path = zrtPathJoin(pictures, name);
  zstrbuf file = {0};
  bool kept = readBody(request, &file) &&
              zrtFileWriteAtomic(path, (zbytesview){(cbytes)file.Data, file.Size});
  zrtStrBufFree(&file);
  zrtFree(path);
  if (!kept) return refuse(request, 500, "The picture can't be kept.");
  return reply(request, 204, NULL, TEXT(""));
}

static CVN_RequestResult listMembers(CVN_HttpReq* request) {
  char* json =
      ask("SELECT json_group_array(json_object('id', id, 'name', name)) FROM members", NULL, NULL);
  reply(request, json ? 200 : 500, "application/json", TEXT(json));
  zrtFree(json);
  return CVN_OK;
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  bool isPost = request->head->MethodCode == ZHTTP_METHOD_POST;
  if (isPost) {
    if (!isFromOwnPage(request)) return refuse(request, 403, "This form comes from another site.");
    if (pathIs(request, "/login")) return answerLater(request, pool, enter);
    if (pathIs(request, "/register")) return answerLater(request, pool, enter);
    if (pathIs(request, "/logout")) return endSession(request);
  }
  if (!pathIsIn(request, "/members")) return CVN_FALLBACK; /* to the files in www */
  if (!memberOf(request)) return redirect(request, "/");
  if (pathIs(request, "/members/list")) return listMembers(request);
  if (isPost && pathIs(request, "/members/picture")) return answerLater(request, pool, keepPicture);
  return CVN_FALLBACK;
}

/* ---- Starting and stopping ---- */

void ServiceInit(CVN_HostInfo* host) {
  char* path = zrtPathJoin(cvnAppPath(), ".login.db");
  if (sqlite3_open(path, &database) != SQLITE_OK ||
      sqlite3_exec(database,
                   "PRAGMA busy_timeout = 5000; PRAGMA journal_mode = WAL;"
                   "CREATE TABLE IF NOT EXISTS members (id INTEGER PRIMARY KEY, password TEXT,"
                   " name TEXT UNIQUE COLLATE NOCASE, tries INT DEFAULT 0, tried INT DEFAULT 0);"
                   "CREATE TABLE IF NOT EXISTS sessions (cookie TEXT PRIMARY KEY, member INT,"
                   " started INT DEFAULT (unixepoch()));"
                   "DELETE FROM sessions WHERE started < unixepoch() - " MONTH,
                   NULL, NULL, NULL) != SQLITE_OK) {
    cvnInitFail(host, "%s: %s", path, sqlite3_errmsg(database));
  }
  zrtFree(path);
  pictures = zrtPathJoin(host->Path, "members/pictures");
  if (!zrtDirCreateAll(pictures)) cvnInitFail(host, "cannot make %s", pictures);
  pool = zrtTaskPoolCreate(&(ztaskpoolconfig){.Threads = 2, .QueueLimit = 50});
}

void ServiceUnit(CVN_HostInfo* host) {
  zrtTaskPoolDestroy(pool);
  zrtFree(pictures);
  sqlite3_close(database);
}
