/* The cloud log of the P2P link SDK: lets an application send records and log files to the log
 * servers of the SDK's maker. Connections that are made with vlnk.h are logged there automatically,
 * without this header.
 *
 *   vlnk_log_init(0, 0, 1, "my application");
 *   vlnk_log_content_t* record = vlnk_log_content_create();
 *   vlnk_log_content_add_value(record, "event", "started");
 *   vlnk_log_upload(0, record);
 *   vlnk_log_content_release(record);
 *   vlnk_log_deinit();
 *
 * All functions may be called from any thread. Unless a comment says otherwise, they return 0 if
 * they succeed and a negative code if they fail. -1 means that vlnk_log_init hasn't been called. */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct vlnk_log_content_t vlnk_log_content_t; /* a record: texts with names */
typedef struct vlnk_log_file_t vlnk_log_file_t;       /* a log file, which is kept in memory */

/* Initialises the library. "region" is 0 or 1. "topic" selects the log: 0 "vlnk", 1 "client", 2
 * "devicemedia". "intranet" must be 1 on a machine inside the cloud's own network, and otherwise
 * 0. "source" names the application, in 31 characters at most. Returns 0 also if the library is
 * already initialised, -1 if the region or the topic doesn't exist, and -2 if "source" is too
 * long. */
int vlnk_log_init(uint32_t region, int8_t intranet, uint32_t topic, const char* source);

/* Frees the library and all log files. Files that haven't been sent yet are lost. */
void vlnk_log_deinit(void);

/* --- Records */

/* Creates an empty record. */
vlnk_log_content_t* vlnk_log_content_create(void);

/* Creates a record from a JSON object. Returns null if the text isn't a JSON object, or if the
 * object contains other objects or arrays. */
vlnk_log_content_t* vlnk_log_content_create_from_json(const char* json);
int vlnk_log_content_add_value(vlnk_log_content_t* content, const char* key, const char* value);
void vlnk_log_content_release(vlnk_log_content_t* content);

/* Sends a record and waits for the server. "sid" is the number of the session that the record is
 * about. Returns -2 if "content" is null, -3 if the server refuses the record or can't be reached,
 * and -4 if the application got no access keys for the server within ten seconds. */
int vlnk_log_upload(int32_t sid, const vlnk_log_content_t* content);

/* --- Log files */
/* These functions return -2 if the log file doesn't exist. Functions that change the file return -3
 * while it is locked. */

/* Receives each line that is written to a log file. */
typedef void (*vlnk_log_sink_t)(vlnk_log_file_t* file, uint32_t level, const char* line,
                                uint64_t length, void* user);

/* Creates a log file that can hold "size" bytes, or any number if "size" is 0. "sink" may be null.
 * The first 31 characters of "name" are written in each line. */
vlnk_log_file_t* vlnk_log_file_create(uint64_t size, vlnk_log_sink_t sink, void* user,
                                      const char* name);

/* Writes a line. Levels: 0 trace, 1 info, 2 warning, 3 error, 4 critical. Returns -4 if the file is
 * full. */
int vlnk_log_file_log(vlnk_log_file_t* file, uint32_t sid, uint32_t level, const char* tag,
                      const char* format, ...) __attribute__((format(printf, 5, 6)));

/* Sends a copy of the log file to the server in the background, and repeats that until it succeeds.
 * Also works while the file is locked. Returns -4 if no server is set or if too many files are
 * waiting. */
int vlnk_log_file_post(vlnk_log_file_t* file);

/* Removes all lines. */
int vlnk_log_file_clean_buffer(vlnk_log_file_t* file);

/* Locks the log file and returns its text. The text is valid and doesn't change until the file is
 * unlocked. Returns -3 if the file is already locked. */
int vlnk_log_file_lock_buffer(vlnk_log_file_t* file, const char** text, uint64_t* length);
int vlnk_log_file_unlock_buffer(vlnk_log_file_t* file);

/* Closes and frees the log file. The sink isn't called any more once this returns. May be called
 * inside the sink. */
int vlnk_log_file_close(vlnk_log_file_t* file);

#ifdef __cplusplus
}
#endif
