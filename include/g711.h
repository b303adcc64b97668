// ITU-T G.711: 16-bit sound in 8 bits a sample, by the A-law or the mu-law. Any thread may call these.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// A sample beyond 16 bits counts as the loudest one.
unsigned char linear2alaw(int sample);
unsigned char linear2ulaw(int sample);
int alaw2linear(unsigned char code);
int ulaw2linear(unsigned char code);

// From one law to the other, by the Recommendation's own tables.
unsigned char alaw2ulaw(unsigned char code);
unsigned char ulaw2alaw(unsigned char code);

// The same for "count" samples.
void batch_linear2alaw(unsigned char* out, const short* in, int count);
void batch_linear2ulaw(unsigned char* out, const short* in, int count);
void batch_alaw2linear(short* out, const unsigned char* in, int count);
void batch_ulaw2linear(short* out, const unsigned char* in, int count);

#ifdef __cplusplus
}
#endif
