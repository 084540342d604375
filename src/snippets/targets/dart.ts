/*
 * Writes a Dart program that sends the request through `package:http`. The body's kind picks the
 * request class, and the timeout picks how the answer is read: as one text within a limit, or
 * piece by piece when there is none. Either way of reading must declare `response` and
 * `responseText`, because the status check and the final write use both.
 */
import { code } from '../code'
import { quoteDart as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { resolveTimeoutMs } from '../timeout'

export function http(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headers, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const isMultipart = body.kind === 'multipart'
  // The body's media type takes the place of the request's own Content-Type; bodies without one
  // keep the headers as given.
  const sent: Pair[] =
    'mediaType' in body ? [...headersBesideType, ['Content-Type', body.mediaType]] : headers
  // Headers are set before the body because the `body` setter looks at Content-Type for the
  // charset and adds `text/plain` if there is none. Failures set `exitCode` instead of calling
  // `exit`, which would end the program before `finally` closes the client. When the answer was
  // printed in pieces, `responseText` is empty and the last write adds nothing.
  return code`
    import 'dart:async';
    import 'dart:io';

    import 'package:http/http.dart' as http;
    ${isMultipart && ["import 'package:http_parser/http_parser.dart';"]}

    // Requires Dart 3 and package:http.
    // Add the dependency with: dart pub add http${isMultipart ? ' http_parser' : ''}
    // Run with: dart run
    ${pathNotes(body).map((note) => `// ${note}`)}
    Future<void> main() async {
      final client = http.Client();
      try {
        final request = http.${isMultipart ? 'MultipartRequest' : 'Request'}(
          ${q(method)},
          Uri.parse(${q(url)}),
        );
        ${sent.map(([name, value]) => `request.headers[${q(name)}] = ${q(value)};`)}
        ${setBody(body)}

        ${timeoutMs === 0 ? printPieces : readText(timeoutMs)}

        if (response.statusCode < 200 || response.statusCode >= 300) {
          stderr.writeln(
            'HTTP \${response.statusCode} \${response.reasonPhrase ?? ''}: $responseText',
          );
          exitCode = 1;
          return;
        }

        stdout.write(responseText);
      } on TimeoutException catch (exception) {
        stderr.writeln('Request timed out: $exception');
        exitCode = 1;
      } on Object catch (exception, stackTrace) {
        stderr.writeln('Request failed: $exception');
        stderr.writeln(stackTrace);
        exitCode = 1;
      } finally {
        client.close();
      }
    }
  `
}

/**
 * `then` joins sending and reading into one future, so the limit covers the whole exchange. A
 * timeout on `send` alone would stop counting once the headers are in.
 */
const readText = (timeoutMs: number): string[] => code`
  final responseFuture = client.send(request).then(http.Response.fromStream);
  final response = await responseFuture
      .timeout(const Duration(milliseconds: ${timeoutMs}));
  final responseText = response.body;
`

/** An answer that may never end, while it arrives. */
const printPieces = code`
  final response = await client.send(request);
  await stdout.addStream(response.stream);
  const responseText = '';
`

/**
 * `body` and `bodyBytes` exist on `Request`, while `files` belongs to `MultipartRequest`, so these
 * cases must agree with the class chosen in `http`.
 */
function setBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return ['request.body = "";']
    case 'text':
      return [`request.body = ${q(body.text)};`]
    // The bytes are passed on unchanged, so the file needn't be valid text.
    case 'file':
      return [`request.bodyBytes = await File(${q(body.file.path)}).readAsBytes();`]
    case 'multipart':
      return body.parts.flatMap(addPart)
  }
}

/** Among the files a name may come twice; the map of the fields has each name once. */
const addPart = ({ name, text, type, file }: Part): string[] =>
  file
    ? code`
        request.files.add(
          await http.MultipartFile.fromPath(
            ${q(name)},
            ${q(file.path)},
            filename: ${q(file.name)},
            contentType: MediaType.parse(${q(file.type)}),
          ),
        );
      `
    : [
        `request.files.add(http.MultipartFile.fromString(${q(name)}, ${q(text)}${type ? `, contentType: MediaType.parse(${q(type)})` : ''}));`,
      ]
