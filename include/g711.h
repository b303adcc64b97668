// Converts sound between 16-bit samples and the 8-bit codes of the standard ITU-T G.711. There are
// two kinds of codes, A-law and mu-law ("ulaw"). All functions may be called from any thread.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// These functions return the code for a 16-bit sample. Samples outside the 16-bit range get the
// code of the loudest sample.
unsigned char linear2alaw(int sample);
unsigned char linear2ulaw(int sample);

// These functions return the 16-bit sample that a code stands for.
int alaw2linear(unsigned char code);
int ulaw2linear(unsigned char code);

// These functions convert an A-law code to mu-law, and a mu-law code to A-law.
unsigned char alaw2ulaw(unsigned char code);
unsigned char ulaw2alaw(unsigned char code);

// These functions convert "count" samples or codes from "in", and store the results in "out".
void batch_linear2alaw(unsigned char* out, const short* in, int count);
void batch_linear2ulaw(unsigned char* out, const short* in, int count);
void batch_alaw2linear(short* out, const unsigned char* in, int count);
void batch_ulaw2linear(short* out, const unsigned char* in, int count);

#ifdef __cplusplus
}
#endif
