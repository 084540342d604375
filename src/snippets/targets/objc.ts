/*
 * Builds the source lines of an Objective-C command-line program that sends one HTTP request
 * through NSURLSession and prints the answer. The request is first reduced to method, URL, headers
 * and body; nsurlsession fills these into a fixed `main`, setBody supplies the statements for the
 * body, and appendPart those for each multipart part. The pasted statements share names declared
 * in `main`, such as `urlRequest`, `boundary` and `bodyData`, so their order counts. Files are
 * read when the generated program runs, not while its text is being built.
 */
import { code } from '../code'
import { quoteObjC as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part, typedHeaderGroups } from '../outgoing'
import type { SnippetRequest } from '../request'
import { encodeBars } from '../text'
import { resolveTimeoutMs } from '../timeout'

/** What still fits into 64 bits as nanoseconds. */
const longestWaitMs = 9_223_372_036_854

/**
 * The data task runs in the background, so the generated `main` blocks on a semaphore until the
 * completion handler signals. Each path through the handler has to signal before it ends; one that
 * did not would hold `main` until the deadline, or for good when there is none. `exitCode` starts
 * as a failure and turns to success only after a 2xx answer has been printed.
 */
export function nsurlsession(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  // Foundation wants seconds, so 1500 ms becomes 1.5. Zero stands for no limit and becomes
  // `DBL_MAX`, for which the program includes float.h.
  const interval = timeoutMs === 0 ? 'DBL_MAX' : timeoutMs / 1000
  // The semaphore needs its own deadline in nanoseconds: 1500 gives 1500 * 1000000.0, which is 1.5
  // seconds. The cap keeps the product inside int64_t, since 9,223,372,036,854 * 1,000,000 is just
  // below 2^63. Zero waits without end.
  const deadline =
    timeoutMs === 0
      ? 'DISPATCH_TIME_FOREVER'
      : `dispatch_time(DISPATCH_TIME_NOW, (int64_t)(${Math.min(timeoutMs, longestWaitMs)} * 1000000.0))`
  const { method, url, headers, body } = outgoing(request)
  // `setValue:forHTTPHeaderField:` replaces what a name already had, so the values of one name are
  // joined into a single call. The body statements follow the headers, which lets a multipart body
  // set its Content-Type last. The answer is decoded as UTF-8 first and as Latin-1 if that fails,
  // because Latin-1 has a character for each byte.
  return code`
    /* Requires Apple Clang with Objective-C ARC and Foundation on macOS 12+. */
    /* Compile: clang -fobjc-arc -framework Foundation main.m -o request */
    /* NSURLRequest stores headers as a dictionary; duplicate names are combined with commas. */
    ${pathNotes(body).map((note) => `/* ${note} */`)}

    #import <Foundation/Foundation.h>
    #include <float.h>
    #include <stdio.h>
    #include <stdlib.h>

    static void AppendUTF8(NSMutableData *data, NSString *value) {
      NSData *encoded = [value dataUsingEncoding:NSUTF8StringEncoding];
      if (encoded != nil) {
        [data appendData:encoded];
      }
    }

    static NSString *QuoteMultipartValue(NSString *value) {
      NSMutableString *quoted = [NSMutableString string];
      for (NSUInteger index = 0; index < value.length; index++) {
        unichar unit = [value characterAtIndex:index];
        if (unit == '"') {
          [quoted appendString:@"\\\""];
        } else if (unit == '\\') {
          [quoted appendString:@"\\\\"];
        } else if (unit < 0x20 || unit == 0x7F) {
          [quoted appendString:@" "];
        } else {
          [quoted appendString:[NSString stringWithCharacters:&unit length:1]];
        }
      }
      return quoted;
    }

    static NSString *SafeMediaType(NSString *value) {
      NSMutableString *safe = [NSMutableString string];
      for (NSUInteger index = 0; index < value.length; index++) {
        unichar unit = [value characterAtIndex:index];
        if (unit >= 0x21 && unit <= 0x7E) {
          [safe appendString:[NSString stringWithCharacters:&unit length:1]];
        }
      }
      return safe.length > 0 ? safe : @"application/octet-stream";
    }

    int main(void) {
      @autoreleasepool {
        NSString *urlString = ${q(encodeBars(url))};
        NSURL *url = [NSURL URLWithString:urlString];
        if (url == nil) {
          fprintf(stderr, "Invalid URL: %s\n", urlString.UTF8String);
          return EXIT_FAILURE;
        }

        NSMutableURLRequest *urlRequest =
            [NSMutableURLRequest requestWithURL:url];
        urlRequest.HTTPMethod = ${q(method)};
        urlRequest.timeoutInterval = ${interval};
        ${typedHeaderGroups(headers, body).map(({ name, values }) => `[urlRequest setValue:${q(values.join(', '))} forHTTPHeaderField:${q(name)}];`)}
        ${setBody(body)}

        NSURLSessionConfiguration *configuration =
            [NSURLSessionConfiguration ephemeralSessionConfiguration];
        configuration.timeoutIntervalForRequest = ${interval};
        configuration.timeoutIntervalForResource = ${interval};
        NSURLSession *session =
            [NSURLSession sessionWithConfiguration:configuration];
        dispatch_semaphore_t semaphore = dispatch_semaphore_create(0);
        __block int exitCode = EXIT_FAILURE;

        NSURLSessionDataTask *task =
            [session dataTaskWithRequest:urlRequest
                       completionHandler:^(NSData *data, NSURLResponse *response, NSError *error) {
          @autoreleasepool {
            if (error != nil) {
              NSString *reason = error.localizedDescription ?: @"unknown error";
              fprintf(stderr, "Request failed: %s\n", reason.UTF8String);
              dispatch_semaphore_signal(semaphore);
              return;
            }

            if (![response isKindOfClass:[NSHTTPURLResponse class]]) {
              fprintf(stderr, "The server returned a non-HTTP response\n");
              dispatch_semaphore_signal(semaphore);
              return;
            }

            NSString *text =
                [[NSString alloc] initWithData:data encoding:NSUTF8StringEncoding]
                ?: [[NSString alloc] initWithData:data encoding:NSISOLatin1StringEncoding]
                ?: @"";
            NSInteger status = ((NSHTTPURLResponse *)response).statusCode;
            if (status < 200 || status >= 300) {
              fprintf(stderr, "HTTP status %ld: %s\n", (long)status, text.UTF8String);
              dispatch_semaphore_signal(semaphore);
              return;
            }

            printf("%s\n", text.UTF8String);
            exitCode = EXIT_SUCCESS;
            dispatch_semaphore_signal(semaphore);
          }
        }];
        [task resume];

        dispatch_time_t deadline = ${deadline};
        if (dispatch_semaphore_wait(semaphore, deadline) != 0) {
          [task cancel];
          fprintf(stderr, "Request timed out\n");
          exitCode = EXIT_FAILURE;
        }

        [session finishTasksAndInvalidate];
        return exitCode;
      }
    }
  `
}

/**
 * The returned lines are pasted after `urlRequest` exists and before the session starts, so they
 * can leave `main` with `return EXIT_FAILURE` before anything has been sent.
 */
function setBody(body: OutgoingBody): string[] {
  if (body.kind === 'text') {
    return code`

      NSData *requestBody = [${q(body.text)} dataUsingEncoding:NSUTF8StringEncoding];
      if (requestBody == nil) {
        fprintf(stderr, "Failed to encode request body as UTF-8\n");
        return EXIT_FAILURE;
      }
      urlRequest.HTTPBody = requestBody;
    `
  }
  // The whole file is loaded into memory; a path that cannot be read gives nil, which ends the
  // program.
  if (body.kind === 'file') {
    return code`

      NSData *requestBody = [NSData dataWithContentsOfFile:${q(body.file.path)}];
      if (requestBody == nil) {
        fprintf(stderr, "Failed to read request body file\n");
        return EXIT_FAILURE;
      }
      urlRequest.HTTPBody = requestBody;
    `
  }
  // Without a body, `HTTPBody` stays unset. Past this line the type is narrowed to multipart, so
  // `body.parts` can be used.
  if (body.kind !== 'multipart') return []
  // The boundary is a fresh UUID on each run, so only the generated program can write the
  // Content-Type that names it. The last delimiter ends in two more dashes, which closes the body.
  return code`

    NSString *boundary =
        [NSString stringWithFormat:@"Boundary-%@", NSUUID.UUID.UUIDString];
    NSMutableData *bodyData = [NSMutableData data];
    ${body.parts.flatMap(appendPart)}
    AppendUTF8(bodyData, [NSString stringWithFormat:@"--%@--\r\n", boundary]);
    urlRequest.HTTPBody = bodyData;
    [urlRequest setValue:[@"multipart/form-data; boundary=" stringByAppendingString:boundary]
        forHTTPHeaderField:@"Content-Type"];
  `
}

/**
 * All parts land in the same C scope, so the variables of a file carry the part's index, which
 * flatMap passes along. A text at 0 followed by a file at 1 gives `fileURL1`, `fileError1` and
 * `fileData1`; without the number, a second file would declare the same names again.
 */
function appendPart({ name, text, type, file }: Part, index: number): string[] {
  // The backslashes are doubled because this is an ordinary string; the `code` templates write the
  // same escapes with one.
  const start = 'AppendUTF8(bodyData, [NSString stringWithFormat:@"--%@\\r\\n", boundary]);'
  // A type adds both a `%@` to the format and an argument after the name. The two conditions must
  // stay alike, or `stringWithFormat:` would read an argument that is not there.
  if (!file) {
    return code`
      ${[start]}
      AppendUTF8(bodyData, [NSString stringWithFormat:
          @"Content-Disposition: form-data; name=\"%@\"\r\n${type ? 'Content-Type: %@\\r\\n' : ''}\r\n",
          QuoteMultipartValue(${q(name)})${type ? `, ${q(type)}` : ''}]);
      AppendUTF8(bodyData, ${q(text)});
      AppendUTF8(bodyData, @"\r\n");
    `
  }
  // File names have quotes and backslashes escaped and control characters turned into spaces. The
  // media type keeps only visible ASCII, so `text/plain; charset=utf-8` goes out as
  // `text/plain;charset=utf-8`, and an empty one becomes `application/octet-stream`. The bytes of
  // the file are appended as they are, without passing through a string.
  return code`
    ${[start]}
    AppendUTF8(bodyData, [NSString stringWithFormat:
        @"Content-Disposition: form-data; name=\"%@\"; filename=\"%@\"\r\n",
        QuoteMultipartValue(${q(name)}), QuoteMultipartValue(${q(file.name)})]);
    AppendUTF8(bodyData, [NSString stringWithFormat:
        @"Content-Type: %@\r\n\r\n", SafeMediaType(${q(file.type)})]);
    NSURL *fileURL${index} = [NSURL fileURLWithPath:${q(file.path)}];
    NSError *fileError${index} = nil;
    NSData *fileData${index} =
        [NSData dataWithContentsOfURL:fileURL${index}
                              options:NSDataReadingMappedIfSafe
                                error:&fileError${index}];
    if (fileData${index} == nil) {
      NSString *reason = fileError${index}.localizedDescription ?: @"unknown error";
      fprintf(stderr, "Failed to read multipart file: %s\n", reason.UTF8String);
      return EXIT_FAILURE;
    }
    [bodyData appendData:fileData${index}];
    AppendUTF8(bodyData, @"\r\n");
  `
}
