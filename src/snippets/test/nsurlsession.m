// What Foundation and dispatch have beyond Debian's, as far as the samples use it:
// a task sends its request with curl while it is resumed.
#import <Foundation/Foundation.h>

#define NSDataReadingMappedIfSafe 0
@interface NSData (Reading)
+ (id)dataWithContentsOfURL:(NSURL *)url options:(int)options error:(NSError **)error;
@end
@implementation NSData (Reading)
+ (id)dataWithContentsOfURL:(NSURL *)url options:(int)options error:(NSError **)error {
  return [NSData dataWithContentsOfFile:[url path]];
}
@end

@interface NSURLSessionConfiguration : NSObject {
  NSTimeInterval _timeoutIntervalForRequest, _timeoutIntervalForResource;
}
@property(assign) NSTimeInterval timeoutIntervalForRequest;
@property(assign) NSTimeInterval timeoutIntervalForResource;
+ (id)ephemeralSessionConfiguration;
@end
@implementation NSURLSessionConfiguration
@synthesize timeoutIntervalForRequest = _timeoutIntervalForRequest;
@synthesize timeoutIntervalForResource = _timeoutIntervalForResource;
+ (id)ephemeralSessionConfiguration {
  return [self new];
}
@end

typedef void (^Completion)(NSData *, NSURLResponse *, NSError *);

@interface NSURLSessionDataTask : NSObject {
@public
  NSURLRequest *request;
  Completion completion;
}
- (void)resume;
- (void)cancel;
@end
@implementation NSURLSessionDataTask
- (void)resume {
  NSMutableArray *arguments = [NSMutableArray arrayWithObjects:@"--silent", @"--globoff", @"--output", @"answer",
      @"--write-out", @"%{http_code}", @"--request", [request HTTPMethod], nil];
  if ([[request HTTPMethod] isEqualToString:@"HEAD"]) [arguments addObject:@"--head"];
  NSDictionary *headers = [request allHTTPHeaderFields];
  for (NSString *name in headers) {
    [arguments addObject:@"--header"];
    [arguments addObject:[NSString stringWithFormat:@"%@: %@", name, [headers objectForKey:name]]];
  }
  if ([request HTTPBody] != nil) {
    [[request HTTPBody] writeToFile:@"body" atomically:NO];
    [arguments addObject:@"--data-binary"];
    [arguments addObject:@"@body"];
  }
  [arguments addObject:[[request URL] absoluteString]];

  NSTask *curl = [NSTask new];
  NSPipe *status = [NSPipe pipe];
  [curl setLaunchPath:@"/usr/bin/curl"];
  [curl setArguments:arguments];
  [curl setStandardOutput:status];
  [curl launch];
  NSData *code = [[status fileHandleForReading] readDataToEndOfFile];
  [curl waitUntilExit];
  NSString *text = [[NSString alloc] initWithData:code encoding:NSUTF8StringEncoding];
  NSURLResponse *response = [[NSHTTPURLResponse alloc] initWithURL:[request URL]
                                                        statusCode:[text integerValue]
                                                       HTTPVersion:@"HTTP/1.1"
                                                      headerFields:nil];
  completion([NSData dataWithContentsOfFile:@"answer"], response, nil);
}
- (void)cancel {
}
@end

@interface NSURLSession : NSObject
+ (id)sessionWithConfiguration:(NSURLSessionConfiguration *)configuration;
- (NSURLSessionDataTask *)dataTaskWithRequest:(NSURLRequest *)request completionHandler:(Completion)completion;
- (void)finishTasksAndInvalidate;
@end
@implementation NSURLSession
+ (id)sessionWithConfiguration:(NSURLSessionConfiguration *)configuration {
  return [self new];
}
- (NSURLSessionDataTask *)dataTaskWithRequest:(NSURLRequest *)request completionHandler:(Completion)completion {
  NSURLSessionDataTask *task = [NSURLSessionDataTask new];
  task->request = [request retain];
  task->completion = completion;
  return task;
}
- (void)finishTasksAndInvalidate {
}
@end

typedef int *dispatch_semaphore_t;
typedef long long dispatch_time_t;
#define DISPATCH_TIME_NOW 0
#define DISPATCH_TIME_FOREVER -1
#define dispatch_semaphore_create(count) (int[]){count}
#define dispatch_semaphore_signal(semaphore) (void)++*semaphore
#define dispatch_semaphore_wait(semaphore, deadline) ((void)deadline, *semaphore > 0 ? 0 : 1)
#define dispatch_time(start, wait) (wait)
