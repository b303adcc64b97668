// Converts sound between 16-bit samples and the 8-bit codes of ITU-T G.711, which come in two
// variants: A-law and mu-law. All functions may be called from any thread.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// Encodes one 16-bit sample. Values outside the 16-bit range are encoded as the loudest sample.
unsigned char linear2alaw(int sample);
unsigned char linear2ulaw(int sample);

// Returns the 16-bit sample that a code stands for.
int alaw2linear(unsigned char code);
int ulaw2linear(unsigned char code);

// Converts a code of one law directly to the other law, with the tables of the G.711 standard.
unsigned char alaw2ulaw(unsigned char code);
unsigned char ulaw2alaw(unsigned char code);

// Converts "count" samples or codes from "in" to "out".
void batch_linear2alaw(unsigned char* out, const short* in, int count);
void batch_linear2ulaw(unsigned char* out, const short* in, int count);
void batch_alaw2linear(short* out, const unsigned char* in, int count);
void batch_ulaw2linear(short* out, const unsigned char* in, int count);

#ifdef __cplusplus
}
#endif
