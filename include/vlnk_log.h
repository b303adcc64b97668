/* Sends records and log files of an application to the cloud log of the P2P link SDK. The cloud log
 * is stored on servers of the SDK's maker. Connections that an application makes with vlnk.h are
 * logged there automatically, without this header.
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

typedef struct vlnk_log_content_t vlnk_log_content_t; /* a record: a list of keys and values */
typedef struct vlnk_log_file_t vlnk_log_file_t;       /* a log file, which is kept in memory */

/* Initialises the library.
 *    region    0 or 1
 *    intranet  1 if this machine is inside the cloud's own network, otherwise 0
 *    topic     which log to write: 0 "vlnk", 1 "client", 2 "devicemedia"
 *    source    the application's name, of up to 31 characters
 * Returns 0 if the library is now initialised or was so before, -1 if the region or the topic
 * doesn't exist, and -2 if "source" is too long. */
int vlnk_log_init(uint32_t region, int8_t intranet, uint32_t topic, const char* source);

/* Frees the library and all log files. Log files that are still being sent are lost. */
void vlnk_log_deinit(void);

/* --- Records */

/* Creates an empty record. */
vlnk_log_content_t* vlnk_log_content_create(void);

/* Creates a record from the text of a JSON object, such as {"event":"started"}. Returns null if the
 * text isn't a JSON object, or if the object contains other objects or arrays. */
vlnk_log_content_t* vlnk_log_content_create_from_json(const char* json);

/* Adds a key and its value to a record. */
int vlnk_log_content_add_value(vlnk_log_content_t* content, const char* key, const char* value);

/* Frees a record. */
void vlnk_log_content_release(vlnk_log_content_t* content);

/* Sends a record to the server and waits for its answer. "sid" is the number of the session that
 * the record is about, or 0. Returns -2 if "content" is null, -3 if the server refuses the record
 * or can't be reached, and -4 if the library can't get access to the server within ten seconds. */
int vlnk_log_upload(int32_t sid, const vlnk_log_content_t* content);

/* --- Log files */
/* Functions with a parameter "file" return -2 if the log file doesn't exist. Functions that change
 * the file return -3 while it is locked. */

/* Receives each line that is written to a log file. "level" is explained at vlnk_log_file_log, and
 * "user" is the pointer that was given to vlnk_log_file_create. */
typedef void (*vlnk_log_sink_t)(vlnk_log_file_t* file, uint32_t level, const char* line,
                                uint64_t length, void* user);

/* Creates a log file of up to "size" bytes. 0 sets no limit. "sink" receives each line, and may be
 * null. Each line contains "name", of which only the first 31 characters are used. Returns null if
 * vlnk_log_init hasn't been called. */
vlnk_log_file_t* vlnk_log_file_create(uint64_t size, vlnk_log_sink_t sink, void* user,
                                      const char* name);

/* Writes a line to a log file. "sid" is the number of the session that the line is about, or 0.
 * "level" is 0 trace, 1 info, 2 warning, 3 error or 4 critical. "tag" names the part of the
 * application that writes the line. "format" and the parameters after it are the same as for
 * printf. Returns -4 if the file is full. */
int vlnk_log_file_log(vlnk_log_file_t* file, uint32_t sid, uint32_t level, const char* tag,
                      const char* format, ...) __attribute__((format(printf, 5, 6)));

/* Sends a copy of the log file to the server in the background. Tries again until this succeeds.
 * Also works while the file is locked. Returns -4 if this build has no log server, or if too many
 * files are still being sent. */
int vlnk_log_file_post(vlnk_log_file_t* file);

/* Removes all lines from a log file. */
int vlnk_log_file_clean_buffer(vlnk_log_file_t* file);

/* Locks a log file, and stores its content in "text" and its size in "length". The text is valid
 * and doesn't change until the file is unlocked. Returns -3 if the file is already locked. */
int vlnk_log_file_lock_buffer(vlnk_log_file_t* file, const char** text, uint64_t* length);

/* Unlocks a log file, so that lines can be written again. */
int vlnk_log_file_unlock_buffer(vlnk_log_file_t* file);

/* Closes a log file and frees it. Its sink isn't called after this function has returned. The sink
 * may call this function itself. */
int vlnk_log_file_close(vlnk_log_file_t* file);

#ifdef __cplusplus
}
#endif
