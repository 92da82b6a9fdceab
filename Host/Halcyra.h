// What the engine offers to the application that loads it. Plain C; every text is UTF-8 and ends with a zero.
//
// Order: call hcStart once, on the main thread, before anything else. Then set the message callback,
// subscribe, and call hcRunEventLoopOnce regularly on that same thread: many times a second, since
// notifications and finished background work wait for it. The other functions may be called from any thread.
//
// Ownership: the engine copies the texts that it is given. What it hands to a callback is valid only until
// that callback returns.
#ifndef HALCYRA_H
#define HALCYRA_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#define HALCYRA_EXPORT __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

// Starting and running

// Starts the engine, which keeps its files in the folder `storageRoot` and creates it when missing. A
// relative path counts from the current folder of this moment. Later calls do nothing. Nothing stops the
// engine but the end of the process.
HALCYRA_EXPORT void hcStart(const char* storageRoot);

// Runs what waits for the main thread: message callbacks and the ends of background work.
//
// While dives are downloaded, call it every few milliseconds: each packet for the dive computer waits for it.
// With a call every 50 ms a log of 100 kB takes up to 20 s longer than it must, and after 3 s without an
// answer the download ends.
HALCYRA_EXPORT void hcRunEventLoopOnce(void);

// Requests

// Answers a request such as {"target": "Utility", "api": "information", "parameters": {}} by calling `answer`
// once, before it returns, with compact JSON or with a text such as "Error 1 (TargetInvalid)".
HALCYRA_EXPORT void vtCallInterface(const char* request, void (*answer)(const char* text));

// Passes the bytes of a resource, or of the file at an absolute path, to `receive` before it
// returns. `receive` isn't called when there is no such resource.
HALCYRA_EXPORT void vtLoadResource(const char* nameOrPath, void (*receive)(const void* bytes, size_t length));

// Planning

// Answers a planning request such as {"api": "dive_plan", "parameters": {...}} by calling `answer` once,
// before it returns, with JSON or with a text such as "Error 5".
HALCYRA_EXPORT void hcCallLibrary(const char* request, void (*answer)(const char* text));

// The same into a buffer of the host, with the reasons of a failure. Returns the result code: 0 for success.
// With 8 the buffer was too small: nothing is written, and `*bufferSize` tells the length of the text,
// without its end.
HALCYRA_EXPORT uint32_t callLibrary(const char* request, char* buffer, uint32_t* bufferSize);

// Films

// Corrects the colours of a film from under water and writes it, with its sound, to `outputPath`, whose
// extension tells the kind of file: MP4 for an unknown one. Returns the job's number at once, or 0 when the
// job can't start. `parameters` holds settings as "correct" of the target "PhotoColor" takes them, in JSON;
// `overlayPath` names a picture for the lower left corner, or is null.
//
// Both functions are called on the job's own thread, and may be called before this one returns. `progress`
// receives fractions from 0 to 1. `completion` is called once, at the end: with an empty text, or with what
// went wrong, such as "Cannot read the video". Then there is no file at `outputPath`, unless it leads to the
// source. Needs the program halcyra-film beside the library.
HALCYRA_EXPORT int32_t hcCorrectVideo(const char* inputPath, const char* outputPath, const char* parameters,
                                      const char* overlayPath, void (*progress)(int32_t job, double fraction),
                                      void (*completion)(int32_t job, const char* error));

// Makes a job end soon with "Cancelled". Has no effect on one that has ended.
HALCYRA_EXPORT void hcCancelVideoCorrection(int32_t job);

// Languages

// Makes the language of a code such as "de" current for all texts and all threads.
HALCYRA_EXPORT void hcLoadLanguage(const char* languageCode);

// The text for `key` in the current language, or `key` itself when there is none.
// Valid until the same thread calls hcLocalize again.
HALCYRA_EXPORT const char* hcLocalize(const char* key);

// Notifications
//
// The host numbers its subscribers as it likes, but not with 0. A subscriber receives each message of a name
// once, however often it subscribed to that name.

// Sets the function that receives all messages, called by hcRunEventLoopOnce only. `json` is always an
// object. Messages that arrive while there is none are lost; null removes it.
HALCYRA_EXPORT void setNativeSideMessageCallback(void (*receive)(int64_t subscriber, const char* name,
                                                                 const char* json));

// `label` describes the subscriber in the engine's log.
HALCYRA_EXPORT void subscribeToSharedNotificationCenter(int64_t subscriber, const char* label,
                                                        const char* name);

// Both also drop the messages that still wait for hcRunEventLoopOnce.
HALCYRA_EXPORT void unsubscribeFromSharedNotificationCenter(int64_t subscriber, const char* name);
HALCYRA_EXPORT void unsubscribeAllFromSharedNotificationCenter(int64_t subscriber);

// Whether anybody, in the host or in the engine, subscribed to `name`.
HALCYRA_EXPORT bool hasSubscriberInSharedNotificationCenter(const char* name);

// Sends a message to all subscribers of `name`, the host's own included. `json` holds an object or is null.
HALCYRA_EXPORT void notifySharedSide(const char* name, const char* json);

#ifdef __cplusplus
}
#endif

#endif
