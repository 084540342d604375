/*
 * Writes Python scripts that send one request with Requests, aiohttp, http.client or HTTPX.
 * inPython turns the request into pieces of Python source, and each full generator places them in
 * its own template; simple cases for Requests take a shorter path through shortRequests. Multipart
 * helpers write the statements that fill the form, and those for Requests, aiohttp and HTTPX open
 * files on an `ExitStack` named `stack` that the template must already have entered. For streamed
 * answers, extra lines print the text as it comes and return, ahead of the code that reads the
 * whole answer.
 */
import { code } from '../code'
import { quoteDouble as q, quoteJson } from '../literals'
import { pathNotes } from '../notes'
import { headerKey, outgoing, type Part, type PartFile } from '../outgoing'
import type { SnippetRequest } from '../request'
import { printsAsItArrives, resolveTimeoutMs } from '../timeout'

/**
 * At most one of `parts`, `text` and `file` is defined. `text` stays unquoted because the
 * libraries need different forms of it, while `file` is already an expression that reads the path
 * when the script runs. Zero milliseconds becomes `None`, which these libraries take as no limit;
 * 1500 becomes `1.5`.
 */
function inPython(request: SnippetRequest) {
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headers, body } = outgoing(request)
  return {
    method: q(method),
    url: q(url),
    headers: headers.map(([name, value]) => `(${q(name)}, ${q(value)}),`),
    parts: body.kind === 'multipart' ? body.parts : undefined,
    text: body.kind === 'text' ? body.text : undefined,
    file: body.kind === 'file' ? `Path(${q(body.file.path)}).read_bytes()` : undefined,
    notes: pathNotes(body).map((note) => `# ${note}`),
    seconds: timeoutMs === 0 ? 'None' : String(timeoutMs / 1000),
    isStream: printsAsItArrives(request),
  }
}

/** As people write it: only repeated headers, forms with files and streams need more. */
function shortRequests(request: SnippetRequest): string[] | undefined {
  // The result is undefined when the short form cannot express the request, and requests then goes
  // on to the long one.
  const { method, url, headers, body } = outgoing(request)
  // Names are compared by their key, so a set smaller than the list means a repeated header. The
  // short form writes headers as a dict, which would keep only one of the values.
  const names = new Set(headers.map(([name]) => headerKey(name)))
  const isSimple = body.kind === 'none' || body.kind === 'text'
  if (!isSimple || names.size < headers.length || printsAsItArrives(request)) return undefined
  // A JSON body is written as a Python value for `json=`, with `True`, `False` and `None` as the
  // names of the constants. The pattern doubles the spaces at the start of each line, so 2 become
  // 4 and 4 become 8. It is then split so that each line is indented with the template. Other text
  // goes to `data=`, and without a body no line is added.
  const json = body.kind === 'text' ? body.json : undefined
  // Python indents by four.
  const data = json
    ? `json=${quoteJson(json, ['True', 'False', 'None']).replace(/^ +/gm, '$&$&')},`.split('\n')
    : body.kind === 'text' && [`data=${asBytes(body.text)},`]
  // The text is printed before `raise_for_status()`, so the message of an error answer is seen
  // before the exception.
  return code`
    # Requires Requests: python -m pip install requests

    import requests

    response = requests.request(
        ${q(method)},
        ${q(url)},
        ${headers.length > 0 && ['headers={', ...headers.map(([name, value]) => `    ${q(name)}: ${q(value)},`), '},']}
        ${data}
        timeout=${resolveTimeoutMs(request) / 1000},
    )
    print(response.text)
    response.raise_for_status()
  `
}

export function requests(request: SnippetRequest): string[] {
  const short = shortRequests(request)
  if (short) return short
  const { method, url, headers, parts, text, file, notes, seconds, isStream } = inPython(request)
  // `combine_headers` compares names without case and keeps the first spelling: `X-A: 1` and `x-a:
  // 2` become `X-A: 1, 2`. Opened files belong to the `ExitStack`, which closes them after the
  // request, also when it fails. The error raised for a status is no RequestException, so the
  // outer `except` does not wrap it a second time.
  return code`
    # Requires Python 3.10 or later.
    # Requires Requests 2.31 or later:
    #   python -m pip install 'requests>=2.31'
    # Requests cannot preserve duplicate request headers; values are
    # combined with commas in their original order.
    # Duplicate multipart fields and files are preserved.
    ${notes}

    from contextlib import ExitStack
    ${file && ['from pathlib import Path']}
    from typing import BinaryIO

    import requests


    def combine_headers(
        values: list[tuple[str, str]],
    ) -> dict[str, str]:
        headers: dict[str, str] = {}
        canonical_names: dict[str, str] = {}

        for name, value in values:
            normalized = name.lower()
            existing_name = canonical_names.get(normalized)

            if existing_name is None:
                canonical_names[normalized] = name
                headers[name] = value
            else:
                headers[existing_name] = (
                    f'{headers[existing_name]}, {value}'
                )

        return headers


    def main() -> None:
        header_items: list[tuple[str, str]] = [
            ${headers}
        ]
        headers = combine_headers(header_items)

        with ExitStack() as stack:
            ${parts && requestsFields(parts)}
            try:
                with requests.Session() as session:
                    response = session.request(
                        method=${method},
                        url=${url},
                        headers=headers,
                        ${parts && ['data=data,', 'files=files,']}
                        ${text !== undefined && [`data=${asBytes(text)},`]}
                        ${file && [`data=${file},`]}
                        timeout=${seconds},
                        ${isStream && ['stream=True,']}
                    )

                    try:
                        ${isStream && requestsLines}
                        response_text = response.text

                        if not 200 <= response.status_code < 300:
                            raise RuntimeError(
                                f"HTTP {response.status_code}: "
                                f"{response_text}"
                            )

                        print(response_text)
                    finally:
                        response.close()
            except requests.RequestException as error:
                raise RuntimeError(
                    f"HTTP request failed: {error}"
                ) from error


    if __name__ == "__main__":
        main()
  `
}

/**
 * With `chunk_size=1` a line is printed as soon as it is complete; larger chunks could hold it
 * back. `iter_lines` strips the line ends, so `print` adds them again. The `return` skips
 * `response.text`, but the `finally` around it still closes the response.
 */
const requestsLines = code`
  if response.ok:
      for line in response.iter_lines(chunk_size=1):
          print(line.decode(errors="replace"), flush=True)
      return

`

/** Requests refuses to send other letters as text. */
const asBytes = (text: string): string => (/[^\0-\x7f]/.test(text) ? `${q(text)}.encode("utf-8")` : q(text))

const hasFile = (parts: Part[]): boolean => parts.some(({ file }) => file)

/**
 * Requests sends multipart only when `files` has entries. If there is a real file, plain fields
 * can go into `data`; if there is none, each field goes into `files` without a file name, or the
 * form would be sent URL-encoded.
 */
const requestsFields = (parts: Part[]): string[] => code`
  data: list[tuple[str, str]] = []
  files: list[
      tuple[str, tuple[str, BinaryIO, str]]
  ] = []
  ${parts.flatMap(hasFile(parts) ? addField : addNamelessFile)}

`

/**
 * A field with a type goes among the files even beside real ones, because the pairs in `data` have
 * no place for a type.
 */
const addField = (part: Part): string[] =>
  part.file || part.type ? addNamelessFile(part) : [`data.append((${q(part.name)}, ${q(part.text)}))`]

/** A field among the files makes the body multipart, also when there is no file. */
const addNamelessFile = (part: Part): string[] =>
  part.file
    ? addFile(part.name, part.file)
    : [`files.append((${q(part.name)}, (None, ${q(part.text)}${part.type ? `, ${q(part.type)}` : ''})))`]

/**
 * `enter_context` opens the file and registers its closing at once. The name `file_handle` can be
 * reused for the next file because the tuple keeps the handle.
 */
const addFile = (name: string, file: PartFile): string[] => code`
  file_handle = stack.enter_context(open(${q(file.path)}, "rb"))
  files.append(
      (
          ${q(name)},
          (
              ${q(file.name)},
              file_handle,
              ${q(file.type)},
          ),
      )
  )
`

export function aiohttp(request: SnippetRequest): string[] {
  const { method, url, headers, parts, text, file, notes, seconds, isStream } = inPython(request)
  // `CIMultiDict` holds repeated names, so headers need no joining here. `total` limits the whole
  // exchange, including reading the answer. Timeouts are listed apart in the `except`, since
  // `asyncio.TimeoutError` is not itself an `aiohttp.ClientError`.
  return code`
    # Requires Python 3.10 or later.
    # Requires aiohttp 3.9 or later: python -m pip install 'aiohttp>=3.9'
    # Repeated request headers are preserved in their original order.
    ${notes}

    import asyncio
    from contextlib import ExitStack
    ${file && ['from pathlib import Path']}

    import aiohttp
    from multidict import CIMultiDict


    async def main() -> None:
        headers = CIMultiDict(
            ${headers.length > 0 ? ['[', ...headers.map((header) => `    ${header}`), ']'] : ['[]']}
        )

        timeout = aiohttp.ClientTimeout(total=${seconds})

        with ExitStack() as stack:
            ${parts && [`form_data = aiohttp.FormData(quote_fields=${hasPlainNames(parts) ? 'True' : 'False'})`, ...parts.flatMap(addFormData(hasFile(parts))), '']}
            try:
                async with aiohttp.ClientSession(
                    headers=headers,
                    timeout=timeout,
                ) as session:
                    async with session.request(
                        ${method},
                        ${url},
                        ${parts && ['data=form_data,']}
                        ${text !== undefined && [`data=${q(text)},`]}
                        ${file && [`data=${file},`]}
                    ) as response:
                        ${isStream && aiohttpLines}
                        response_body = await response.text(errors='replace')

                        if not 200 <= response.status < 300:
                            raise RuntimeError(
                                f"HTTP {response.status}: {response_body}"
                            )

                        print(response_body)
            except (aiohttp.ClientError, asyncio.TimeoutError) as error:
                raise RuntimeError(f"HTTP request failed: {error}") from error


    if __name__ == "__main__":
        asyncio.run(main())
  `
}

/**
 * Lines from `response.content` keep their line ends, hence the empty `end`.
 */
const aiohttpLines = code`
  if response.ok:
      async for line in response.content:
          print(line.decode(errors="replace"), end="", flush=True)
      return

`

/** Quoting would put other names of files into percent signs. */
const hasPlainNames = (parts: Part[]): boolean =>
  parts.every(({ file }) => !file || /^[\w.~-]+$/.test(file.name))

/** Without a file, only a field with a type of its own makes the body multipart. */
const addFormData =
  (isMultipart: boolean) =>
  ({ name, text, type, file }: Part) => {
    // A file makes the form multipart by itself, so no type has to be added. Without one, a plain
    // field such as a=1 gets `text/plain; charset=utf-8`, because aiohttp would otherwise send the
    // form URL-encoded.
    const usualType = isMultipart ? undefined : 'text/plain; charset=utf-8'
    // A type given for the field wins over the usual one. If neither exists, the argument is left
    // out.
    const value = file
      ? ['file_handle,', `filename=${q(file.name)},`, `content_type=${q(file.type)},`]
      : [`${q(text)},`, ...[type ?? usualType].flatMap((own) => (own ? [`content_type=${q(own)},`] : []))]
    // The file is opened before the call that uses its handle, and `stack` keeps it open until the
    // request is over.
    return code`
    ${file && [`file_handle = stack.enter_context(open(${q(file.path)}, "rb"))`]}
    form_data.add_field(
        ${q(name)},
        ${value}
    )
  `
  }

export function httpClient(request: SnippetRequest): string[] {
  const { method, url, headers, parts, text, file, notes, seconds, isStream } = inPython(request)
  return code`
    # Requires Python 3.10 or later.
    # Uses only the Python standard library; no installation is required.
    # Repeated request headers are preserved in their original order.
    ${notes}

    import http.client
    import secrets
    import urllib.parse
    from pathlib import Path
    ${parts && multipartEncoder}


    def main() -> None:
        parsed = urllib.parse.urlsplit(${url})

        if parsed.scheme not in {'http', 'https'}:
            raise ValueError(
                f"Unsupported URL scheme: {parsed.scheme or 'missing'}"
            )

        if parsed.hostname is None:
            raise ValueError("The request URL must include a hostname")

        path = urllib.parse.urlunsplit(
            ('', '', parsed.path or '/', parsed.query, '')
        )

        request_headers: list[tuple[str, str]] = [
            ${headers}
        ]
        ${parts ? encodedParts(parts) : [`request_body = ${file ?? (text === undefined ? 'None' : `${q(text)}.encode("utf-8")`)}`]}

        connection_class = (
            http.client.HTTPSConnection
            if parsed.scheme == 'https'
            else http.client.HTTPConnection
        )

        connection = connection_class(
            parsed.hostname,
            parsed.port,
            timeout=${seconds},
        )

        try:
            connection.putrequest(${method}, path)

            for name, value in request_headers:
                connection.putheader(name, value)

            if request_body is not None:
                connection.putheader('Content-Length', str(len(request_body)))

            connection.endheaders(request_body)
            response = connection.getresponse()

            try:
                ${isStream && httpClientLines}
                response_body = response.read()
                charset = response.headers.get_content_charset() or 'utf-8'
                response_text = response_body.decode(
                    charset,
                    errors='replace',
                )

                if not 200 <= response.status < 300:
                    raise RuntimeError(
                        f"HTTP {response.status} {response.reason}: "
                        f'{response_text}'
                    )

                print(response_text)
            finally:
                response.close()
        except (OSError, http.client.HTTPException) as error:
            raise RuntimeError(f"HTTP request failed: {error}") from error
        finally:
            connection.close()


    if __name__ == '__main__':
        main()
  `
}

/**
 * Iterating the response gives bytes with their line ends, so `print` adds none. Other statuses
 * fall through to the code that reads the whole body and raises.
 */
const httpClientLines = code`
  if 200 <= response.status < 300:
      for line in response:
          print(line.decode(errors="replace"), end="", flush=True)
      return

`

/**
 * This helper depends on nothing in the request and is added only for multipart bodies.
 * Backslashes are escaped before quotes; the other way round, the backslash added for a quote
 * would be doubled too. With `None` as file name or type, that piece of the part's headers is left
 * out. The body is put together as bytes, so files pass through unchanged.
 */
const multipartEncoder = code`


  def quote_disposition(value: str) -> str:
      return value.replace('\\', '\\\\').replace('"', '\\"')


  def encode_multipart(
      parts: list[tuple[str, str | None, str | None, bytes]],
      boundary: str,
  ) -> bytes:
      body = bytearray()

      for name, filename, content_type, value in parts:
          disposition = f'Content-Disposition: form-data; name="{quote_disposition(name)}"'

          if filename is not None:
              disposition += f'; filename="{quote_disposition(filename)}"'

          body.extend(f'--{boundary}\r\n'.encode('ascii'))
          body.extend(f'{disposition}\r\n'.encode('utf-8'))

          if content_type is not None:
              body.extend(f'Content-Type: {content_type}\r\n'.encode('utf-8'))

          body.extend(b'\r\n')
          body.extend(value)
          body.extend(b'\r\n')

      body.extend(f'--{boundary}--\r\n'.encode('ascii'))
      return bytes(body)
`

/**
 * These lines go after `request_headers`, to which they append the Content-Type with the boundary
 * drawn at run time. The tuple order is name, file name, type and bytes, as `encode_multipart`
 * unpacks it: a text field a=1 has `None` in both middle places. Files are read whole, since the
 * length has to be known before sending.
 */
const encodedParts = (parts: Part[]): string[] => code`
  boundary = f"----http-client-{secrets.token_hex(24)}"
  parts: list[tuple[str, str | None, str | None, bytes]] = []
  ${parts.flatMap(
    ({ name, text, type, file }) => code`
      parts.append(
          (
              ${q(name)},
              ${file ? q(file.name) : 'None'},
              ${(file?.type ?? type) ? q(file?.type ?? type!) : 'None'},
              ${file ? `Path(${q(file.path)}).read_bytes()` : `${q(text)}.encode("utf-8")`},
          )
      )
    `,
  )}
  request_body = encode_multipart(parts, boundary)
  request_headers.append(
      ('Content-Type', f'multipart/form-data; boundary={boundary}')
  )
`

/** The program is the same whether it waits or not, but for a few words. */
const httpx = (isAsync: boolean) => (request: SnippetRequest) => {
  // The first call fixes whether the program is asynchronous, and the second takes the request.
  const { method, url, headers, parts, text, file, notes, seconds, isStream } = inPython(request)
  // Both words end in a space, so the synchronous form can use empty strings and leave no gap in
  // the code.
  const [asyncWord, awaitWord] = isAsync ? ['async ', 'await '] : ['', '']
  // A single number for `httpx.Timeout` applies to connecting, reading, writing and waiting for a
  // connection separately, not to the whole exchange. For a stream the request is only built here
  // and sent by the lines from httpxLines, because `client.request` would read the whole answer
  // before returning.
  return code`
    # Requires Python 3.10 or later.
    # Requires HTTPX 0.27 or later: python -m pip install 'httpx>=0.27'
    # Repeated request headers and multipart fields are preserved in order.
    ${notes}

    ${isAsync && ['import asyncio']}
    from contextlib import ExitStack
    ${file && ['from pathlib import Path']}
    from typing import BinaryIO

    import httpx


    ${asyncWord}def main() -> None:
        headers${isAsync ? '' : ': list[tuple[str, str]]'} = [
            ${headers}
        ]

        timeout = httpx.Timeout(${seconds === '30' ? '30.0' : seconds})

        with ExitStack() as stack:
            ${parts && httpxFields(parts)}
            try:
                ${asyncWord}with httpx.${isAsync ? 'AsyncClient' : 'Client'}(timeout=timeout) as client:
                    ${isStream ? [`request = client.build_request(`] : [`response = ${awaitWord}client.request(`]}
                        ${method},
                        ${url},
                        headers=headers,
                        ${parts && ['files=files,']}
                        ${text !== undefined && [`content=${q(text)},`]}
                        ${file && [`content=${file},`]}
                    )
                    ${isStream && httpxLines(isAsync)}

                    if not 200 <= response.status_code < 300:
                        raise RuntimeError(
                            f"HTTP {response.status_code}: {response.text}"
                        )

                    print(response.text)
            except httpx.HTTPError as error:
                raise RuntimeError(f"HTTP request failed: {error}") from error


    if __name__ == "__main__":
        ${isAsync ? 'asyncio.run(main())' : 'main()'}
  `
}

/**
 * `stream=True` returns once the headers are in. If the status is not a success, the body must be
 * read explicitly, because `response.text` raises an error on a stream that has not been read.
 * `iter_lines` and `aiter_lines` strip line ends, so `print` supplies them.
 */
const httpxLines = (isAsync: boolean): string[] => code`
  response = ${isAsync ? 'await ' : ''}client.send(request, stream=True)

  if response.is_success:
      ${isAsync ? 'async ' : ''}for line in response.${isAsync ? 'aiter' : 'iter'}_lines():
          print(line, flush=True)
      return

  ${isAsync ? 'await response.aread()' : 'response.read()'}
`

/**
 * Both exports come from one template, so a change to httpx affects the two of them.
 */
export const httpxAsync = httpx(true)
export const httpxSync = httpx(false)

/**
 * Here all parts go into the one list, also when there are files, which keeps fields and files in
 * their order; requestsFields may split them over two lists. Fields without a file have `None` as
 * file name.
 */
const httpxFields = (parts: Part[]): string[] => code`
  files: list[tuple[str, tuple[str, BinaryIO, str] | tuple[None, str]]] = []
  ${parts.flatMap(addNamelessFile)}

`
