/* The cloud log of the P2P link SDK, for applications: records for the maker's log service, and
 * logs in memory that go to the maker's log server as files. Connects are reported without it.
 *
 * Any thread may call. Results: 0, or a negative code; -1 before vlnk_log_init. */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct vlnk_log_content_t vlnk_log_content_t;
typedef struct vlnk_log_file_t vlnk_log_file_t;

/* Region 0 or 1; topic 0 "vlnk", 1 "client" or 2 "devicemedia". With intranet set, the service is
 * reached through the cloud's own network. The source, of at most 31 characters, tells who writes.
 * 0 also when it has begun already; -1 no such region or topic; -2 a source that is too long. */
int vlnk_log_init(uint32_t region, int8_t intranet, uint32_t topic, const char* source);
/* Files that haven't been sent yet are lost, and all files' pointers become bad. */
void vlnk_log_deinit(void);

/* A record of texts by their names. From JSON: an object whose members hold no others, else null. */
vlnk_log_content_t* vlnk_log_content_create(void);
vlnk_log_content_t* vlnk_log_content_create_from_json(const char* json);
int vlnk_log_content_add_value(vlnk_log_content_t*, const char* key, const char* value);
void vlnk_log_content_release(vlnk_log_content_t*);
/* Waits for the service. -2 no content; -3 the service refuses it or isn't there; -4 the gateway
 * gives no keys for it, which it is asked for during ten seconds. */
int vlnk_log_upload(int32_t sid, const vlnk_log_content_t*);

/* A log of size 0 grows; another takes no more lines when it is full. Every line goes to the sink,
 * too, if there is one. The name, of which 31 characters count, stands in every line.
 * Results: -2 a bad pointer; -3 somebody has locked it. */
typedef void (*vlnk_log_sink_t)(vlnk_log_file_t*, uint32_t level, const char* line, uint64_t length,
                                void* user);
vlnk_log_file_t* vlnk_log_file_create(uint64_t size, vlnk_log_sink_t, void* user, const char* name);
/* Levels: 0 trace, 1 info, 2 warning, 3 error, 4 critical. -4: the log is full. */
int vlnk_log_file_log(vlnk_log_file_t*, uint32_t sid, uint32_t level, const char* tag,
                      const char* format, ...) __attribute__((format(printf, 5, 6)));
/* Sends what there is, in the background, until the server has it. The log keeps its text, and may be
 * locked. -4: no server is known, or too many files wait for it. */
int vlnk_log_file_post(vlnk_log_file_t*);
int vlnk_log_file_clean_buffer(vlnk_log_file_t*);
/* The text is good, and stays as it is, until the log is unlocked. */
int vlnk_log_file_lock_buffer(vlnk_log_file_t*, const char** text, uint64_t* length);
int vlnk_log_file_unlock_buffer(vlnk_log_file_t*);
/* Once it has returned, the sink gets no more; it may be called there, too. */
int vlnk_log_file_close(vlnk_log_file_t*);

#ifdef __cplusplus
}
#endif
