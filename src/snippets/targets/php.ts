import { code, spaced } from '../code'
import { quoteSingleBackslash as q } from '../literals'
import { pathNotes } from '../notes'
import { curlHeader, groupHeaders, type OutgoingBody, outgoing, type Part } from '../outgoing'
import { partHeaders } from '../part-headers'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { nonBlankText } from '../text'
import { curlTimeoutMs, resolveTimeoutMs } from '../timeout'

function inPhp(request: SnippetRequest) {
  const { body, ...sent } = outgoing(request)
  return {
    ...sent,
    parts: body.kind === 'multipart' ? numbered(body.parts) : undefined,
    text: textOf(body),
    notes: spaced(pathNotes(body).map((note) => `// ${note}`)),
  }
}

function textOf(body: OutgoingBody): string | undefined {
  if (body.kind === 'file') return `file_get_contents(${q(body.file.path)})`
  return body.kind === 'text' ? q(body.text) : undefined
}

/** Each file has its number, which names its variable. */
type NumberedPart = Part & { number: number }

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
  const isByHand = parts && (hasRepeatedName(parts) || parts.some(({ type }) => type))
  const headerLines = [
    ...headers.map((header) => q(curlHeader(header))),
    ...(isByHand ? ['"Content-Type: multipart/form-data; boundary=$boundary"'] : []),
  ]
  return code`
    <?php

    declare(strict_types=1);

    ${notes}
    ${parts && spaced(isByHand ? multipartText(parts) : postFields(parts))}
    $ch = curl_init();

    if ($ch === false) {
      throw new RuntimeException('Unable to initialize cURL');
    }

    try {
      curl_setopt_array($ch, [
        CURLOPT_URL => ${q(url)},
        CURLOPT_CUSTOMREQUEST => ${q(method)},
        ${method === 'HEAD' && ['CURLOPT_NOBODY => true,']}
        CURLOPT_RETURNTRANSFER => true,
        CURLOPT_CONNECTTIMEOUT_MS => ${timeoutMs},
        CURLOPT_TIMEOUT_MS => ${timeoutMs},
        ${headerLines.length > 0 && ['CURLOPT_HTTPHEADER => [', ...headerLines.map((line) => `  ${line},`), '],']}
        ${parts && ['CURLOPT_POSTFIELDS => $postFields,']}
        ${text !== undefined && [`CURLOPT_POSTFIELDS => ${text},`]}
      ]);

      $responseBody = curl_exec($ch);

      if ($responseBody === false) {
        throw new RuntimeException(
          sprintf('cURL error %d: %s', curl_errno($ch), curl_error($ch))
        );
      }

      $statusCode = (int) curl_getinfo($ch, CURLINFO_RESPONSE_CODE);

      if ($statusCode < 200 || $statusCode >= 300) {
        throw new RuntimeException(
          sprintf('HTTP %d: %s', $statusCode, $responseBody)
        );
      }

      echo $responseBody;
    } finally {
      curl_close($ch);
    }
  `
}

/** A PHP array has each name once, and no place for types: such a body is written by hand. */
const hasRepeatedName = (parts: Part[]): boolean => new Set(parts.map(({ name }) => name)).size < parts.length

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
  return code`
    ${file && [`${contents} = file_get_contents(${q(file.path)});`, ...orThrow(contents, 'Unable to read multipart file')]}
    $postFields .= "--$boundary\r\n"
      ${partHeaders(part).map((header) => `. ${q(header)} . "\\r\\n"`)}
      . "\r\n" . ${file ? contents : q(text)} . "\r\n";
  `
}

const openFiles = (parts: NumberedPart[]): string[] =>
  parts.flatMap(({ file, number }) => (file ? [`$fileHandle${number} = fopen(${q(file.path)}, 'rb');`] : []))

const orThrow = (result: string, message: string): string[] => code`
  if (${result} === false) {
    throw new RuntimeException(${q(message)});
  }
`

const closeFiles = (parts: NumberedPart[]): string[] =>
  parts.flatMap(({ file, number }) =>
    file ? [`if (is_resource($fileHandle${number})) { fclose($fileHandle${number}); }`] : [],
  )

export function guzzle(request: SnippetRequest): string[] {
  const seconds = resolveTimeoutMs(request) / 1000
  const { method, url, headers, parts, text, notes } = inPhp(request)
  const files = parts?.filter(({ file }) => file) ?? []
  return code`
    <?php

    declare(strict_types=1);

    require __DIR__ . '/vendor/autoload.php';

    use GuzzleHttp\Client;

    ${notes}
    $client = new Client();
    ${spaced(openFiles(files))}
    ${spaced(files.flatMap(({ number }) => orThrow(`$fileHandle${number}`, 'Unable to open multipart file')))}
    try {
      $response = $client->request(${q(method)}, ${q(url)}, [
      'headers' => [
        ${phpHeaders(headers)}
      ],
      'connect_timeout' => ${seconds},
      'timeout' => ${seconds},
      'http_errors' => false,
      ${parts && ["'multipart' => [", ...parts.flatMap(guzzlePart).map((line) => `  ${line}`), '],']}
      ${text !== undefined && [`'body' => ${text},`]}
      ]);

      $responseBody = (string) $response->getBody();
      $statusCode = $response->getStatusCode();

      if ($statusCode < 200 || $statusCode >= 300) {
        throw new RuntimeException(
          sprintf('HTTP %d: %s', $statusCode, $responseBody)
        );
      }

      echo $responseBody;
    } finally {
      ${closeFiles(files)}
    }
  `
}

function guzzlePart({ name, text, type = '', file, number }: NumberedPart): string[] {
  const mediaType = file?.type ?? type
  return code`
    [
      'name' => ${q(name)},
      'contents' => ${file ? `$fileHandle${number}` : q(text)},
      ${file && [`'filename' => ${q(file.name)},`]}
      ${mediaType !== '' && ["'headers' => [", `  'Content-Type' => ${q(mediaType)},`, '],']}
    ],
  `
}

export function laravelHttp(request: SnippetRequest): string[] {
  const seconds = resolveTimeoutMs(request) / 1000
  const { method, url, headers, headersBesideType, parts, text, notes } = inPhp(request)
  const files = parts?.filter(({ file }) => file) ?? []
  const typed = parts?.filter(({ type }) => type) ?? []
  const mediaType = nonBlankText(request.body?.mediaType) ?? 'application/octet-stream'
  return code`
    <?php

    declare(strict_types=1);

    use Illuminate\Support\Facades\Http;

    ${notes}
    $headers = [
      ${phpHeaders(text === undefined ? headers : headersBesideType)}
    ];
    ${parts && ['', ...laravelFields(parts)]}
    ${files.length > 0 && ['']}
    ${files.flatMap(
      (part) => code`
        ${openFiles([part])}
        ${orThrow(`$fileHandle${part.number}`, `Unable to open multipart file: ${part.file!.path}`)}
      `,
    )}

    try {
      $response = Http::withHeaders($headers)
        ->connectTimeout(${seconds})
        ->timeout(${seconds})
      ${files.map(
        ({ name, file, number }) =>
          `->attach(${q(name)}, $fileHandle${number}, ${q(file!.name)}, ['Content-Type' => ${q(file!.type)}])`,
      )}
      ${typed.map(({ name, text, type }) => `->attach(${q(name)}, ${q(text)}, null, ['Content-Type' => ${q(type!)}])`)}
      ${parts && files.length + typed.length === 0 && ['->asMultipart()']}
      ${text !== undefined && [`->withBody(${text},${q(mediaType)})`]}
      ${parts ? sendFields(method, url) : [`->send(${q(method)}, ${q(url)});`]}

      if (!$response->successful()) {
        throw new RuntimeException(
          sprintf('HTTP %d: %s', $response->status(), $response->body())
        );
      }

      echo $response->body();
    } finally {
      ${closeFiles(files)}
    }
  `
}

/** A field whose name comes twice is told by its parts: a PHP array has each name once. */
function laravelFields(parts: Part[]): string[] {
  const texts = parts.filter(({ type, file }) => !type && !file)
  const isRepeated = (name: string) => texts.filter((part) => part.name === name).length > 1
  return code`
    $fields = [
      ${texts.map(({ name, text }) =>
        isRepeated(name) ? `['name' => ${q(name)}, 'contents' => ${q(text)}],` : `${q(name)} => ${q(text)},`,
      )}
    ];
  `
}

const sendFields = (method: string, url: string): string[] =>
  ['POST', 'PUT', 'PATCH', 'DELETE'].includes(method)
    ? [`->${method.toLowerCase()}(${q(url)}, $fields);`]
    : [`->send(${q(method)}, ${q(url)}, ['multipart' => $fields]);`]
