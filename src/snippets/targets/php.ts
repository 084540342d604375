/*
 * Writes PHP scripts for a request in three ways: with the curl extension, with Guzzle and with
 * Laravel's HTTP client. All three start from inPhp, which gives a multipart body as a list of
 * parts and a text or file body as a PHP expression, and paste the result into their own template.
 * Multipart is where they differ most: curl may need a body written by hand, Guzzle takes a list
 * of parts, and Laravel keeps plain fields apart from attachments.
 */
import { code, spaced } from '../code'
import { quoteSingleBackslash as q } from '../literals'
import { pathNotes } from '../notes'
import { curlHeader, groupHeaders, type OutgoingBody, outgoing, type Part, type PartFile } from '../outgoing'
import { partHeaders } from '../part-headers'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { nonBlankText } from '../text'
import { curlTimeoutMs, printsAsItArrives, resolveTimeoutMs } from '../timeout'

/**
 * At most one of `parts` and `text` is defined, and neither is when there is no body. The
 * generators rely on this to emit a single body option.
 */
function inPhp(request: SnippetRequest) {
  const { body, ...sent } = outgoing(request)
  return {
    ...sent,
    parts: body.kind === 'multipart' ? numbered(body.parts) : undefined,
    text: textOf(body),
    notes: spaced(pathNotes(body).map((note) => `// ${note}`)),
  }
}

/**
 * The result is PHP source, so a file stays a call that runs with the script. An empty text still
 * gives a defined value, which is why callers compare with undefined instead of testing for truth.
 */
function textOf(body: OutgoingBody): string | undefined {
  if (body.kind === 'file') return `file_get_contents(${q(body.file.path)})`
  return body.kind === 'text' ? q(body.text) : undefined
}

/** Each file has its number, which names its variable. */
type NumberedPart = Part & { number: number }

/**
 * Only files advance the counter: file, text, file get 1, 0, 2. The 0 does not reach the generated
 * code, because text parts use no variable.
 */
function numbered(parts: Part[]): NumberedPart[] {
  let files = 0
  return parts.map((part) => ({ ...part, number: part.file ? ++files : 0 }))
}

/** A name with one value, or with the list of its values. */
const phpHeaders = (headers: Pair[]): string[] =>
  groupHeaders(headers).flatMap(({ name, values }) =>
    values.length === 1
      ? [`${q(name)} => ${q(values[0]!)},`]
      : [`${q(name)} => [`, ...values.map((value) => `  ${q(value)},`), '],'],
  )

export function curl(request: SnippetRequest): string[] {
  const timeoutMs = curlTimeoutMs(request)
  const { method, url, headers, parts, text, notes } = inPhp(request)
  // Only the type of a text part counts here. A file has its type in `file.type`, which CURLFile
  // can carry.
  const isByHand = parts && (hasRepeatedName(parts) || parts.some(({ type }) => type))
  // This header is in double quotes so that PHP fills in `$boundary`, which multipartText defines
  // earlier in the script. In the array form curl writes the Content-Type and boundary itself.
  const headerLines = [
    ...headers.map((header) => q(curlHeader(header))),
    ...(isByHand ? ['"Content-Type: multipart/form-data; boundary=$boundary"'] : []),
  ]
  // HEAD also needs `CURLOPT_NOBODY`, or curl would wait for a body that does not come.
  // `CURLOPT_RETURNTRANSFER` is left unset, so `curl_exec` prints the answer itself and returns
  // true; the status is looked at afterwards.
  return code`
    <?php

    ${notes}
    ${parts && spaced(isByHand ? multipartText(parts) : postFields(parts))}
    $ch = curl_init(${q(url)});
    curl_setopt_array($ch, [
      CURLOPT_CUSTOMREQUEST => ${q(method)},
      ${method === 'HEAD' && ['CURLOPT_NOBODY => true,']}
      CURLOPT_TIMEOUT_MS => ${timeoutMs},
      ${headerLines.length > 0 && ['CURLOPT_HTTPHEADER => [', ...headerLines.map((line) => `  ${line},`), '],']}
      ${parts && ['CURLOPT_POSTFIELDS => $postFields,']}
      ${text !== undefined && [`CURLOPT_POSTFIELDS => ${text},`]}
    ]);

    // Prints the answer.
    if (!curl_exec($ch)) {
      throw new RuntimeException(curl_error($ch));
    }

    $status = curl_getinfo($ch, CURLINFO_RESPONSE_CODE);
    if ($status >= 300) {
      throw new RuntimeException("HTTP $status");
    }
  `
}

/** A PHP array has each name once, and no place for types: such a body is written by hand. */
const hasRepeatedName = (parts: Part[]): boolean => new Set(parts.map(({ name }) => name)).size < parts.length

/**
 * The CURLFile variables are written first because the array below refers to them. Handing curl an
 * array, not a string, is what makes it send multipart.
 */
function postFields(parts: NumberedPart[]): string[] {
  const files = parts.flatMap(({ file, number }) =>
    file
      ? code`
      $file${number} = new CURLFile(
        ${q(file.path)},
        ${q(file.type)},
        ${q(file.name)}
      );
    `
      : [],
  )
  return code`
    ${files}
    $postFields = [
      ${parts.map(({ name, text, file, number }) => `${q(name)} => ${file ? `$file${number}` : q(text)},`)}
    ];
  `
}

const multipartText = (parts: NumberedPart[]): string[] => code`
  $boundary = 'form-' . bin2hex(random_bytes(16));
  $postFields = '';
  ${parts.flatMap(appendPart)}
  $postFields .= "--$boundary--\r\n";
`

function appendPart(part: NumberedPart): string[] {
  const { text, file, number } = part
  const contents = `$contents${number}`
  // A file is read and checked before its part is begun. Line ends stand in double quotes because
  // PHP keeps `\r\n` as plain characters in single quotes.
  return code`
    ${file && [`${contents} = file_get_contents(${q(file.path)});`, ...orThrow(contents, 'Unable to read multipart file')]}
    $postFields .= "--$boundary\r\n"
      ${partHeaders(part).map((header) => `. ${q(header)} . "\\r\\n"`)}
      . "\r\n" . ${file ? contents : q(text)} . "\r\n";
  `
}

/**
 * The comparison is strict because an empty file gives an empty string, which is also falsy but no
 * failure.
 */
const orThrow = (result: string, message: string): string[] => code`
  if (${result} === false) {
    throw new RuntimeException(${q(message)});
  }
`

export function guzzle(request: SnippetRequest): string[] {
  const { method, url, headers, parts, text, notes } = inPhp(request)
  // When the answer is printed as it arrives, it goes straight to STDOUT, so there is no
  // `$response` and no `echo`. No status check is written, since Guzzle throws on 4xx and 5xx by
  // default.
  return code`
    <?php

    require __DIR__ . '/vendor/autoload.php';

    ${notes}
    $client = new GuzzleHttp\Client();
    ${printsAsItArrives(request) ? '' : '$response = '}$client->request(${q(method)}, ${q(url)}, [
      ${headers.length > 0 && ["'headers' => [", ...phpHeaders(headers).map((line) => `  ${line}`), '],']}
      ${parts && ["'multipart' => [", ...parts.flatMap(guzzlePart).map((line) => `  ${line}`), '],']}
      ${text !== undefined && [`'body' => ${text},`]}
      'timeout' => ${resolveTimeoutMs(request) / 1000},
      ${printsAsItArrives(request) && ["'sink' => STDOUT,"]}
    ]);
    ${!printsAsItArrives(request) && ['', 'echo $response->getBody();']}
  `
}

const openFile = ({ path }: PartFile): string => `fopen(${q(path)}, 'rb')`

function guzzlePart({ name, text, type = '', file }: Part): string[] {
  // The type of the file comes before that of the part; if neither is given, no headers entry is
  // written.
  const mediaType = file?.type ?? type
  return code`
    [
      'name' => ${q(name)},
      'contents' => ${file ? openFile(file) : q(text)},
      ${file && [`'filename' => ${q(file.name)},`]}
      ${mediaType !== '' && ["'headers' => [", `  'Content-Type' => ${q(mediaType)},`, '],']}
    ],
  `
}

export function laravelHttp(request: SnippetRequest): string[] {
  const isStream = printsAsItArrives(request)
  const { method, url, headers, headersBesideType, parts, text, notes } = inPhp(request)
  // These parts need `->attach()`, which has room for a file name and a type. The others go into
  // `$fields`. If this list is empty, `->asMultipart()` has to ask for the format instead.
  const named = parts?.filter(({ type, file }) => type || file) ?? []
  // `withBody` sets the Content-Type itself, so that header is left out of the list when there is
  // a text or file body.
  const sent = phpHeaders(text === undefined ? headers : headersBesideType)
  const mediaType = nonBlankText(request.body?.mediaType) ?? 'application/octet-stream'
  // Laravel does not throw on an error status by itself. `throw()` comes last so that the answer
  // is printed first.
  return code`
    <?php

    use Illuminate\Support\Facades\Http;

    ${notes}
    ${parts && spaced(laravelFields(parts))}
    $response = Http::timeout(${resolveTimeoutMs(request) / 1000})
      ${sent.length > 0 && ['->withHeaders([', ...sent.map((line) => `  ${line}`), '])']}
      ${named.map(
        ({ name, text, type, file }) =>
          `->attach(${q(name)}, ${file ? openFile(file) : q(text)}, ${file ? q(file.name) : 'null'}, ['Content-Type' => ${q(file?.type ?? type!)}])`,
      )}
      ${parts && named.length === 0 && ['->asMultipart()']}
      ${text !== undefined && [`->withBody(${text}, ${q(mediaType)})`]}
      ${isStream && ['->sink(STDOUT)']}
      ${parts ? sendFields(method, url) : [`->send(${q(method)}, ${q(url)});`]}

    ${!isStream && ['echo $response->body();']}
    $response->throw();
  `
}

/** A field whose name comes twice is told by its parts: a PHP array has each name once. */
function laravelFields(parts: Part[]): string[] {
  // Parts with a type or a file are attached in laravelHttp and would be sent twice if they were
  // kept here.
  const texts = parts.filter(({ type, file }) => !type && !file)
  const isRepeated = (name: string) => texts.filter((part) => part.name === name).length > 1
  // For a=1, a=2, b=3, both values of `a` become entries with `name` and `contents`, while `b`
  // stays a plain key with its value.
  return code`
    $fields = [
      ${texts.map(({ name, text }) =>
        isRepeated(name) ? `['name' => ${q(name)}, 'contents' => ${q(text)}],` : `${q(name)} => ${q(text)},`,
      )}
    ];
  `
}

/**
 * The four listed methods have calls that take the fields as data, so POST becomes `->post(url,
 * $fields)`. The others go through `send`, as `->get()` would take the second argument for query
 * parameters.
 */
const sendFields = (method: string, url: string): string[] =>
  ['POST', 'PUT', 'PATCH', 'DELETE'].includes(method)
    ? [`->${method.toLowerCase()}(${q(url)}, $fields);`]
    : [`->send(${q(method)}, ${q(url)}, ['multipart' => $fields]);`]
