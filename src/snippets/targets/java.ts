/*
 * Prints complete Java programs that send one described request, with a separate writer for
 * AsyncHttpClient, the JDK's own client, OkHttp and Unirest. A writer passes the request through
 * outgoing, which yields method, URL, headers and a body tagged by kind, then fills a code
 * template whose imports and body statements depend on that kind. Headers come without the content
 * type, because the body helpers or the client library supply it. Fragments of one program share
 * Java variable names such as body, boundary and multipartBody, so a rename has to be made in
 * helper and template together.
 */
import { code, spaced } from '../code'
import { quoteJava as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import { partHeaders } from '../part-headers'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { encodeBars } from '../text'
import { resolveTimeoutMs, resolveTimeoutWithin32Bits } from '../timeout'

const comments = (...lines: string[]): string[] => lines.map((line) => `// ${line}`)

/**
 * The sort lets templates append conditional imports at the end of their list. Duplicates are not
 * removed, so a name must come from one branch at a time: java.io.File is listed under both
 * multipart and file, which exclude each other. A static import sorts after the java and org
 * lines.
 */
const imports = (...names: string[]): string[] => names.map((name) => `import ${name};`).sort()

/**
 * The L suffix makes the number a Java long, so a timeout above 2147483647 ms still compiles. A
 * request resolved to 1500 gives Duration.ofMillis(1500L).
 */
const durationOf = (request: SnippetRequest): string =>
  request.timeoutMs === undefined
    ? 'Duration.ofSeconds(30)'
    : `Duration.ofMillis(${resolveTimeoutMs(request)}L)`

/**
 * Repeated names stay separate calls in their given order. With end set to ';' the lines stand as
 * statements, as asyncHttp needs; with the default they are links of a builder chain, which a
 * semicolon would cut off.
 */
const headerCalls = (call: string, headers: Pair[], end = ''): string[] =>
  headers.map(([name, value]) => `${call}(${q(name)}, ${q(value)})${end}`)

/**
 * Zero is handled as no limit: the read and request timeouts become -1 ms, the client's way to
 * switch them off, and the wait on the future becomes a plain get(). Otherwise the same number
 * bounds that wait too. The client sits in try-with-resources, so it is closed even when the
 * status check throws.
 */
export function asyncHttp(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const duration = durationOf(request)
  const { method, url, headersBesideType, body } = outgoing(request)
  return code`
    ${comments(
      'Requires JDK 17+ and AsyncHttpClient 3.0.1.',
      'Dependency: org.asynchttpclient:async-http-client:3.0.1',
      "Compile: javac -cp 'lib/*' Example.java",
      "Run: java -cp '.:lib/*' Example",
      'Repeated request headers and multipart fields are added separately.',
      ...pathNotes(body),
    )}

    ${imports(
      'java.time.Duration',
      'java.util.concurrent.TimeUnit',
      'org.asynchttpclient.AsyncHttpClient',
      'org.asynchttpclient.BoundRequestBuilder',
      'org.asynchttpclient.DefaultAsyncHttpClientConfig',
      'org.asynchttpclient.Response',
      'static org.asynchttpclient.Dsl.asyncHttpClient',
      ...(body.kind === 'multipart'
        ? [
            'java.io.File',
            'org.asynchttpclient.request.body.multipart.FilePart',
            'org.asynchttpclient.request.body.multipart.StringPart',
          ]
        : []),
      ...(body.kind === 'file' ? ['java.io.File'] : []),
    )}

    public final class Example {
      private Example() {}

      public static void main(String[] args) throws Exception {
        DefaultAsyncHttpClientConfig config =
            new DefaultAsyncHttpClientConfig.Builder()
                .setConnectTimeout(${duration})
                .setReadTimeout(${timeoutMs === 0 ? 'Duration.ofMillis(-1)' : duration})
                .setRequestTimeout(${timeoutMs === 0 ? 'Duration.ofMillis(-1)' : duration})
                .build();

        try (AsyncHttpClient client = asyncHttpClient(config)) {
          BoundRequestBuilder builder = client.prepare(${q(method)}, ${q(url)});
          ${spaced(headerCalls('builder.addHeader', headersBesideType, ';'))}
          ${spaced(setAsyncBody(body))}
          Response response = builder
              .execute()
              ${timeoutMs === 0 ? '.get();' : `.get(${timeoutMs}L, TimeUnit.MILLISECONDS);`}
          String responseBody = response.getResponseBody();

          if (response.getStatusCode() < 200 ||
              response.getStatusCode() >= 300) {
            throw new IllegalStateException(
                "HTTP " + response.getStatusCode() + " "
                    + response.getStatusText() + ": " + responseBody);
          }

          System.out.println(responseBody);
        }
      }
    }
  `
}

/**
 * Returns statements on the builder that asyncHttp has declared just before. Text and file bodies
 * set their content type here, as headersBesideType leaves it out.
 */
function setAsyncBody(body: OutgoingBody): string[] {
  if (body.kind === 'text') {
    return [`builder.setHeader("Content-Type", ${q(body.mediaType)});`, `builder.setBody(${q(body.text)});`]
  }
  if (body.kind === 'file') {
    return [
      `builder.setHeader("Content-Type", ${q(body.mediaType)});`,
      `builder.setBody(new File(${q(body.file.path)}));`,
    ]
  }
  // The remaining kinds add no statement, so no body is set. Multipart sets no content type below,
  // since the client has to write that header with the boundary it picked.
  if (body.kind !== 'multipart') return []
  // FilePart takes name, file, content type, charset and file name in that order; the null leaves
  // the charset unset. The file name is passed separately, so it may differ from the end of the
  // local path. A text part gets a third argument only if it has a type: field a with text 1
  // becomes new StringPart("a", "1").
  return body.parts.flatMap(({ name, text, type, file }) =>
    file
      ? code`
          builder.addBodyPart(new FilePart(
              ${q(name)},
              new File(${q(file.path)}),
              ${q(file.type)},
              null,
              ${q(file.name)}));
        `
      : [`builder.addBodyPart(new StringPart(${q(name)}, ${q(text)}${type ? `, ${q(type)}` : ''}));`],
  )
}

/**
 * Both timeout calls are left out at zero, because the JDK builders throw on a duration that is
 * not positive. Zero also switches the ending from printText to printLines, which needs the extra
 * Stream import. The statements of writeMultipart have to stand before the request is built, since
 * they declare variables it refers to. The URL passes encodeBars first, as URI.create throws on
 * characters that a URI may not hold.
 */
export function javaNetHttp(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const duration = durationOf(request)
  const { method, url, headersBesideType, body } = outgoing(request)
  // Here type is Java source, already quoted or an expression, so the template prints it without
  // q. When it is undefined the Content-Type line is dropped.
  const { publisher, type } = published(body)
  return code`
    ${comments(
      'Requires JDK 17+; no external dependencies.',
      'Compile: javac Example.java',
      'Run: java Example',
      'Repeated request headers and multipart fields are emitted separately.',
      ...pathNotes(body),
    )}

    ${imports(
      'java.net.URI',
      'java.net.http.HttpClient',
      'java.net.http.HttpRequest',
      'java.net.http.HttpResponse',
      'java.nio.charset.StandardCharsets',
      'java.time.Duration',
      ...(body.kind === 'multipart'
        ? ['java.io.ByteArrayOutputStream', 'java.nio.file.Files', 'java.nio.file.Path', 'java.util.UUID']
        : []),
      ...(body.kind === 'file' ? ['java.nio.file.Path'] : []),
      ...(timeoutMs === 0 ? ['java.util.stream.Stream'] : []),
    )}

    public final class Example {
      private Example() {}

      public static void main(String[] args) throws Exception {
        HttpClient client = HttpClient.newBuilder()
            ${timeoutMs > 0 && [`.connectTimeout(${duration})`]}
            .followRedirects(HttpClient.Redirect.NORMAL)
            .build();

        ${body.kind === 'multipart' && spaced(writeMultipart(body.parts))}
        HttpRequest httpRequest = HttpRequest.newBuilder()
            .uri(URI.create(${q(encodeBars(url))}))
            ${timeoutMs > 0 && [`.timeout(${duration})`]}
            ${headerCalls('.header', headersBesideType)}
            ${type !== undefined && [`.header("Content-Type", ${type})`]}
            .method(${q(method)}, ${publisher})
            .build();

        ${timeoutMs === 0 ? printLines : printText}
      }
    }
  `
}

/**
 * Holds no request data, so it is built once when the module loads. It expects client and
 * httpRequest to be declared above it in the printed program. The full body is read before the
 * status is checked, so that the exception can carry the server's text.
 */
const printText = code`
  HttpResponse<String> response = client.send(
      httpRequest,
      HttpResponse.BodyHandlers.ofString(StandardCharsets.UTF_8));
  String responseBody = response.body();

  if (response.statusCode() < 200 || response.statusCode() >= 300) {
    throw new IllegalStateException(
        "HTTP " + response.statusCode() + ": " + responseBody);
  }

  System.out.println(responseBody);
`

/** An answer that may never end, while it arrives. */
const printLines = code`
  HttpResponse<Stream<String>> response = client.send(
      httpRequest,
      HttpResponse.BodyHandlers.ofLines());
  response.body().forEach(System.out::println);

  if (response.statusCode() < 200 || response.statusCode() >= 300) {
    throw new IllegalStateException("HTTP " + response.statusCode());
  }
`

function published(body: OutgoingBody): { publisher: string; type?: string } {
  const publishers = 'HttpRequest.BodyPublishers'
  switch (body.kind) {
    case 'text':
      return {
        publisher: `${publishers}.ofString(${q(body.text)}, StandardCharsets.UTF_8)`,
        type: q(body.mediaType),
      }
    case 'file':
      return {
        publisher: `${publishers}.ofFile(Path.of(${q(body.file.path)}))`,
        type: q(body.mediaType),
      }
    // Both strings name Java variables that writeMultipart declares. The header is joined at run
    // time, because the boundary is random on each run of the printed program.
    case 'multipart':
      return {
        publisher: `${publishers}.ofByteArray(multipartBody.toByteArray())`,
        type: '"multipart/form-data; boundary=" + boundary',
      }
    default:
      return { publisher: `${publishers}.noBody()` }
  }
}

/**
 * The argument is a Java expression, not plain text, so callers quote it first. A concatenation
 * needs its own parentheses, since .getBytes would otherwise bind to the last operand alone.
 */
const write = (text: string): string => `multipartBody.write(${text}.getBytes(StandardCharsets.UTF_8));`

/**
 * Builds the body in memory: for each part a boundary line, headers, a blank line, the content and
 * a line break, then the boundary with two more hyphens to close. Escapes written as \\r\\n are
 * already Java source, while the header strings hold real line breaks that q has to turn into a
 * literal.
 */
function writeMultipart(parts: Part[]): string[] {
  // Numbers the path variables, which share one Java scope and so need distinct names. Array
  // elements are evaluated left to right, so ++files has run before the Files.copy line reads the
  // counter. The parts file, text, file give filePath1 and filePath2.
  let files = 0
  // The last header gets a second \r\n, which forms the blank line before the content. With two
  // headers the first ends in one break and the second in two, so a part needs at least one header
  // from partHeaders.
  return code`
    String boundary = "----JavaBoundary" + UUID.randomUUID();
    ByteArrayOutputStream multipartBody =
        new ByteArrayOutputStream();
    ${parts.flatMap((part) => {
      const headers = partHeaders(part).map((header, index, all) =>
        write(q(`${header}\r\n${index === all.length - 1 ? '\r\n' : ''}`)),
      )
      return [
        write('("--" + boundary + "\\r\\n")'),
        ...(part.file ? [`Path filePath${++files} = Path.of(${q(part.file.path)});`] : []),
        ...headers,
        part.file ? `Files.copy(filePath${files}, multipartBody);` : write(q(part.text)),
        write('"\\r\\n"'),
      ]
    })}
    ${[write('("--" + boundary + "--\\r\\n")')]}
  `
}

/**
 * Asks outgoing for an explicit empty body, because OkHttp throws when POST, PUT or PATCH comes
 * with a null one. A read timeout of zero means no limit. The answer is copied to standard output
 * before the status check, so the text of an error answer is shown before the exception is thrown.
 */
export function okHttp(request: SnippetRequest): string[] {
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  return code`
    ${comments(
      'Requires JDK 17+ and OkHttp 4.12.0.',
      'Dependency: com.squareup.okhttp3:okhttp:4.12.0',
      "Run: java -cp 'lib/*' Example.java",
      ...pathNotes(body),
    )}

    ${imports(
      'java.io.IOException',
      'java.time.Duration',
      'okhttp3.OkHttpClient',
      'okhttp3.Request',
      ...(body.kind === 'none' ? [] : ['okhttp3.RequestBody']),
      ...(body.kind === 'multipart' ? ['java.io.File', 'okhttp3.MediaType', 'okhttp3.MultipartBody'] : []),
      ...(body.kind === 'text' ? ['okhttp3.MediaType'] : []),
      ...(body.kind === 'file' ? ['java.io.File', 'okhttp3.MediaType'] : []),
    )}

    public class Example {
      public static void main(String[] args) throws IOException {
        OkHttpClient client = new OkHttpClient.Builder()
            .readTimeout(${durationOf(request)})
            .build();

        ${createBody(body)}
        Request request = new Request.Builder()
            .url(${q(url)})
            ${headerCalls('.addHeader', headersBesideType)}
            .method(${q(method)}, ${body.kind === 'none' ? 'null' : 'body'})
            .build();

        try (var response = client.newCall(request).execute()) {
          response.body().byteStream().transferTo(System.out);
          if (!response.isSuccessful()) {
            throw new IOException("HTTP " + response.code() + " " + response.message());
          }
        }
      }
    }
  `
}

/**
 * Declares the Java variable body, or nothing for none, where the template passes null instead.
 * Both places must agree on the kind, or the program would name an undeclared variable.
 */
function createBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      // With a null media type no Content-Type goes out beside the zero bytes.
      return ['RequestBody body = RequestBody.create(new byte[0], null);']
    case 'text':
    case 'file':
      return code`
        RequestBody body = RequestBody.create(
            ${body.kind === 'file' ? `new File(${q(body.file.path)})` : q(body.text)},
            MediaType.get(${q(body.mediaType)}));
      `
    case 'multipart':
      // FORM has to be set, because the builder's default is multipart/mixed.
      return code`
        RequestBody body = new MultipartBody.Builder()
            .setType(MultipartBody.FORM)
            ${body.parts.flatMap(addFormDataPart)}
            .build();
      `
  }
}

/**
 * A field with neither file nor type takes the short overload. The long one carries a media type,
 * and its null file name keeps a typed text field from being sent as a file. The assertion on type
 * holds because parts with neither have already returned.
 */
function addFormDataPart({ name, text, type, file }: Part): string[] {
  if (!file && !type) return [`.addFormDataPart(${q(name)}, ${q(text)})`]
  return code`
    .addFormDataPart(
        ${q(name)},
        ${file ? q(file.name) : 'null'},
        RequestBody.create(
            ${file ? `new File(${q(file.path)})` : q(text)},
            MediaType.get(${q(file?.type ?? type!)})))
  `
}

export function unirest(request: SnippetRequest): string[] {
  // connectTimeout and socketTimeout take a Java int and the numbers are printed without an L, so
  // a value above 2147483647 would not compile. The same number also bounds the wait on the
  // future; at zero that is a plain get().
  const timeoutMs = resolveTimeoutWithin32Bits(
    request,
    'Unirest timeout exceeds its millisecond integer range',
  )
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  // One chain with one call per line and no semicolon yet. The template adds it through with(-1,
  // ...), which copies the array, so it lands on the last line whether the chain ends in the
  // request, a header or the body.
  const statement = [
    `Unirest.request(${q(method)}, ${q(url)})`,
    ...headerCalls('.header', headersBesideType),
    ...unirestBody(body),
  ]
  // System.exit stands after the try statement, because inside it the program would end before
  // finally could shut Unirest down. The catch blocks therefore just record exitCode.
  return code`
    import kong.unirest.HttpRequest;
    import kong.unirest.HttpResponse;
    import kong.unirest.Unirest;
    ${body.kind === 'multipart' && ['import java.io.File;']}

    // Requires JDK 17+ and com.konghq:unirest-java:3.14.5.
    // Compile and run with the Unirest dependency and its transitive dependencies on the classpath.
    // Proxy and TLS behavior can be configured through Unirest.config() when required.
    ${comments(...pathNotes(body))}
    public final class Example {
      private Example() {}

      public static void main(String[] args) {
        int exitCode = 0;

        try {
          Unirest.config()
              .connectTimeout(${timeoutMs})
              .socketTimeout(${timeoutMs});

          HttpRequest<?> httpRequest =
            ${statement.with(-1, `${statement.at(-1)};`)}

          HttpResponse<String> response = httpRequest.asStringAsync().${timeoutMs === 0 ? 'get()' : `get(${timeoutMs}L, java.util.concurrent.TimeUnit.MILLISECONDS)`};
          String responseBody = response.getBody() == null ? "" : response.getBody();

          if (!response.isSuccess()) {
            System.err.println(
                "HTTP " + response.getStatus() + " " + response.getStatusText()
                    + ": " + responseBody);
            exitCode = 1;
          } else {
            System.out.println(responseBody);
          }
        } catch (InterruptedException exception) {
          Thread.currentThread().interrupt();
          exception.printStackTrace();
          exitCode = 1;
        } catch (Exception exception) {
          exception.printStackTrace();
          exitCode = 1;
        } finally {
          Unirest.shutDown();
        }

        if (exitCode != 0) {
          System.exit(exitCode);
        }
      }
    }
  `
}

/**
 * Returns links for the chain started in unirest, not statements, so no entry may end in a
 * semicolon.
 */
function unirestBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return ['.header("Content-Type", "application/octet-stream")', '.body("")']
    case 'text':
      return [`.header("Content-Type", ${q(body.mediaType)})`, `.body(${q(body.text)})`]
    case 'file':
      // Fully qualified class names spare an import. The whole file is read into memory before
      // sending, and a failed read lands in the printed catch for Exception.
      return [
        `.header("Content-Type", ${q(body.mediaType)})`,
        `.body(java.nio.file.Files.readAllBytes(java.nio.file.Path.of(${q(body.file.path)})))`,
      ]
    case 'multipart':
      return [
        // Else fields without a file would go out as a mere form.
        ...(body.parts.some(({ file }) => file) ? [] : ['.multiPartContent()']),
        ...body.parts.map(
          ({ name, text, type, file }) =>
            `.field(${q(name)}, ${file ? `new File(${q(file.path)})` : q(text)}${type ? `, ${q(type)}` : ''})`,
        ),
      ]
  }
}
