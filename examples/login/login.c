/* A site with accounts. Who has registered and logged in sees what is in www/members, and can leave
 * a picture there. */
#include <sqlite3.h>
#include <stdlib.h>

#include "../site/web.h"

#define MONTH "2592000" /* seconds, after which one has to log in again */

static sqlite3* database;
static char* pictures; /* the folder */
static ztaskpool *hashers, *writers;

/* Gives the first value that a statement finds, or NULL. False if the statement has failed, as when
 * the disk is full, which is neither a yes nor a no. All threads share one connection, for a
 * statement at a time. Where several must succeed together, do as in site.c. */
static bool ask(char** value, const char* sql, const char* first, const char* second) {
  sqlite3_stmt* statement;
  sqlite3_mutex_enter(sqlite3_db_mutex(database));
  bool prepared = sqlite3_prepare_v2(database, sql, -1, &statement, NULL) == SQLITE_OK;
  sqlite3_bind_text(statement, 1, first, -1, SQLITE_STATIC);
  sqlite3_bind_text(statement, 2, second, -1, SQLITE_STATIC);
  bool found = sqlite3_step(statement) == SQLITE_ROW;
  char* text = found ? zrtStrDup((cstr)sqlite3_column_text(statement, 0)) : NULL;
  bool done = sqlite3_finalize(statement) == SQLITE_OK && prepared;
  if (!done) {
    printf("%s: %s\n", sql, sqlite3_errmsg(database));
    zrtFree(text);
  }
  sqlite3_mutex_leave(sqlite3_db_mutex(database));
  if (value) *value = done ? text : NULL;
  return done;
}

static CVN_RequestResult fail(CVN_HttpReq* request) {
  return refuse(request, 500, "The server can't do that now.");
}

/* ---- Sessions ---- */

static void writeHex(const uint8* data, char* text) {
  size_t size;
  zrtHexEncode(data, 32, text, 65, &size, 0);
}

static bool makeSecret(char* text) { return zrtSecureText(TEXT("0123456789abcdef"), text, 33, 32); }

/* The database has only this of a cookie, so whoever reads it can't log in with that. */
static void hashCookie(zstrview cookie, char* text) {
  uint8 hash[32];
  zrtSha256(cookie.Data, cookie.Size, hash);
  writeHex(hash, text);
}

static CVN_RequestResult startSession(CVN_HttpReq* request, const char* name) {
  char secret[33], hash[65], cookie[140];
  if (!makeSecret(secret)) return fail(request);
  hashCookie(TEXT(secret), hash);
  if (!ask(NULL, "INSERT INTO sessions (cookie, member) SELECT ?, id FROM members WHERE name = ?",
           hash, name)) {
    return fail(request);
  }
  snprintf(cookie, sizeof cookie, "session=%s; Path=/; Max-Age=" MONTH "; HttpOnly; SameSite=Lax%s",
           secret, request->tls ? "; Secure" : "");
  return redirect(request, "/members/", "Set-Cookie", cookie);
}

static CVN_RequestResult endSession(CVN_HttpReq* request) {
  char hash[65];
  hashCookie(cookieOf(request, "session"), hash);
  if (!ask(NULL, "DELETE FROM sessions WHERE cookie = ?", hash, NULL)) return fail(request);
  return redirect(request, "/", "Set-Cookie", "session=; Path=/; Max-Age=0");
}

/* The id of who asks; 0 for a stranger, and -1 if the database can't tell. */
static int64 memberOf(CVN_HttpReq* request) {
  char hash[65], *id;
  zstrview cookie = cookieOf(request, "session");
  if (!cookie.Size) return 0;
  hashCookie(cookie, hash);
  if (!ask(&id,
           "SELECT id FROM sessions JOIN members ON id = member "
           "WHERE cookie = ? AND started > unixepoch() - " MONTH,
           hash, NULL)) {
    return -1;
  }
  int64 member = id ? atoll(id) : 0;
  zrtFree(id);
  return member;
}

/* ---- Passwords ---- */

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

static CVN_RequestResult addMember(CVN_HttpReq* request, const char* name, const char* password) {
  char like[40] = "600000:", stored[120], *id;
  if (!makeSecret(like + 7) || !hashPassword(password, like, stored) ||
      !ask(&id,
           "INSERT INTO members (name, password) VALUES (?, ?) ON CONFLICT DO NOTHING RETURNING id",
           name, stored)) {
    return fail(request);
  }
  if (!id) return redirect(request, "/index.html#taken");
  zrtFree(id);
  return startSession(request, name);
}

/* After ten wrong passwords there is one try a minute, so whoever goes on guessing keeps the member
 * out as well. An unknown name takes as long as any. */
static CVN_RequestResult logIn(CVN_HttpReq* request, const char* name, const char* password) {
  char hash[120], *stored;
  if (!ask(&stored,
           "UPDATE members SET tries = tries + 1, tried = unixepoch() "
           "WHERE name = ? AND (tries < 10 OR tried < unixepoch() - 60) RETURNING password",
           name, NULL)) {
    return fail(request);
  }
  bool right = hashPassword(password, stored ? stored : "600000:nobody", hash) &&
               secretIs(TEXT(hash), stored);
  zrtFree(stored);
  if (!right) return redirect(request, "/index.html#wrong");
  ask(NULL, "UPDATE members SET tries = 0 WHERE name = ?", name, NULL);
  return startSession(request, name);
}

/* ---- Requests ---- */

/* Hashing a password takes a tenth of a second, so that guessing is slow. */
static CVN_RequestResult enter(CVN_HttpReq* request) {
  zstrbuf form = {0};
  readBody(request, &form);
  char* typed = fieldOf(zrtStrBufView(&form), "name");
  char* name = zrtStrDupView(zrtStrTrim(TEXT(typed))); /* "Ada " would pass for "Ada" */
  char* password = fieldOf(zrtStrBufView(&form), "password");
  zrtStrBufFree(&form);
  size_t length = TEXT(name).Size;
  if (!length || length > 160 || !zrtUtf8Valid(TEXT(name), NULL) || TEXT(password).Size < 10) {
    refuse(request, 400, "The name is missing or too long, or the password too short.");
  } else if (pathIs(request, "/register")) {
    addMember(request, name, password);
  } else {
    logIn(request, name, password);
  }
  zrtFree(password);
  zrtFree(name);
  zrtFree(typed);
  return CVN_OK;
}

/* The file's name is ours. A visitor's could lead out of the folder, or end in .html and so run its
 * scripts as if they were the site's. A .png is a picture or nothing, and may well be a JPEG. */
static CVN_RequestResult keepPicture(CVN_HttpReq* request) {
  char name[32];
  int64 member = memberOf(request);
  snprintf(name, sizeof name, "%lld.png", (long long)member);
  char* path = zrtPathJoin(pictures, name);
  zstrbuf file = {0};
  bool kept = member > 0 && readBody(request, &file) &&
              zrtFileWriteAtomic(path, (zbytesview){(cbytes)file.Data, file.Size});
  zrtStrBufFree(&file);
  zrtFree(path);
  if (!kept) return refuse(request, 500, "The picture can't be kept.");
  return reply(request, 204, NULL, TEXT(""));
}

/* The newest thousand, which fit into an answer whatever names strangers give themselves. */
static CVN_RequestResult listMembers(CVN_HttpReq* request) {
  char* json;
  if (!ask(&json,
           "SELECT json_group_array(json_object('id', id, 'name', name)) FROM members "
           "WHERE id > (SELECT max(id) FROM members) - 1000",
           NULL, NULL)) {
    return fail(request);
  }
  reply(request, 200, "application/json", TEXT(json), "Cache-Control", "no-store");
  zrtFree(json);
  return CVN_OK;
}

/* Each form is kept until its turn, so strangers could fill the memory with large ones. In chunks,
 * which no browser uses here, a form doesn't say how large it is. */
static CVN_RequestResult enterLater(CVN_HttpReq* request) {
  const zhttp1head* head = request->head;
  if (head->ContentLength > 4096 || (head->Flags & ZHTTP1_CHUNKED)) {
    return refuse(request, 413, "The form is too long.");
  }
  return answerLater(request, hashers, enter);
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  bool isPost = request->head->MethodCode == ZHTTP_METHOD_POST;
  if (isPost) {
    if (!isFromOwnPage(request)) return refuse(request, 403, "This form comes from another site.");
    if (pathIs(request, "/login") || pathIs(request, "/register")) return enterLater(request);
    if (pathIs(request, "/logout")) return endSession(request);
  }
  /* Members need no form. But after a mistake in one they are sent to /index.html, and see it. */
  if (pathIs(request, "/") && memberOf(request) > 0) return redirect(request, "/members/");
  if (!pathIsIn(request, "/members")) return CVN_FALLBACK; /* to the files in www */
  int64 member = memberOf(request);
  if (member <= 0) return member ? fail(request) : redirect(request, "/");
  if (pathIs(request, "/members/list")) return listMembers(request);
  if (isPost && pathIs(request, "/members/picture")) {
    return answerLater(request, writers, keepPicture);
  }
  return CVN_FALLBACK; /* cvn.json has every file say "no-store", or caches would show them */
}

/* ---- Starting and stopping ---- */

void ServiceInit(CVN_HostInfo* host) {
  pictures = zrtPathJoin(host->Path, "members/pictures");
  if (!zrtDirCreateAll(pictures)) cvnInitFail(host, "cannot make %s", pictures);
  /* .www.db beside www, so each club has members of its own. Rename both together. For a pack, www
   * has only just been made. */
  char* folder = zrtPathName(host->Path);
  char* name = zrtFormat(".%s.db", folder);
  char* path = zrtPathWithName(host->Path, name);
  if (sqlite3_open(path, &database) != SQLITE_OK ||
      sqlite3_exec(database,
                   "PRAGMA busy_timeout = 5000; PRAGMA journal_mode = WAL;"
                   "CREATE TABLE IF NOT EXISTS members (id INTEGER PRIMARY KEY AUTOINCREMENT,"
                   " name TEXT UNIQUE COLLATE NOCASE, password TEXT,"
                   " tries INT DEFAULT 0, tried INT DEFAULT 0);"
                   "CREATE TABLE IF NOT EXISTS sessions (cookie TEXT PRIMARY KEY, member INT,"
                   " started INT DEFAULT (unixepoch()));"
                   "DELETE FROM sessions WHERE started < unixepoch() - " MONTH,
                   NULL, NULL, NULL) != SQLITE_OK) {
    cvnInitFail(host, "%s: %s", path, sqlite3_errmsg(database));
  }
  zrtFree(path);
  zrtFree(name);
  zrtFree(folder);
  /* A thread for each processor. When strangers send many passwords everybody has to wait, and so
   * does a stop. Once 100 wait for each worker, ten seconds' work, the next are turned away. */
  size_t workers = zrtNetEngineWorkerCount(host->Server->Engine);
  hashers = zrtTaskPoolCreate(&(ztaskpoolconfig){.QueueLimit = 100 * workers});
  writers = zrtTaskPoolCreate(&(ztaskpoolconfig){.Threads = 2, .QueueLimit = 50});
  if (!hashers || !writers) cvnInitFail(host, "no threads: %s", zrtErrorMessage(zrtGetError()));
}

void ServiceUnit(CVN_HostInfo* host) {
  zrtTaskPoolDestroy(hashers);
  zrtTaskPoolDestroy(writers);
  zrtFree(pictures);
  sqlite3_close(database);
}
