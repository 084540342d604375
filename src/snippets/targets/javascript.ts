/*
 * Prints JavaScript programs that send one described request through Axios, fetch, ofetch, jQuery
 * or XMLHttpRequest. inBrowser turns the request into fragments of source, such as a quoted URL,
 * form statements and a body expression, and each writer places them in its own template. Files
 * become function parameters, and the same list of names drives both the signature and the form
 * statements. When the answer is to be printed as it arrives, the template switches to a variant
 * that reads chunks or progress events. Axios, fetch and ofetch can also be written for a server,
 * which keeps headers a browser would refuse.
 */
import { code, spaced } from '../code'
import { quoteDouble as q, quoteJson } from '../literals'
import { headerKey, normalizeMethod, type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { printsAsItArrives, resolveTimeoutMs } from '../timeout'

/** Writes a program for a page, or for Node.js, which may send headers that belong to the browser there. */
export type JavaScriptTarget = (request: SnippetRequest, isOnServer?: boolean) => string[]

/** What these programs have in common. A page cannot read files: it is handed them as arguments. */
function inBrowser(request: SnippetRequest, isOnServer = false) {
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headers, body } = outgoing(request)
  const files = body.kind === 'multipart' ? body.parts.filter(({ file }) => file).length : 0
  // Makes one name per file part, which formData relies on. A file body gives file, a form with
  // two files gives file1 and file2, and other bodies give an empty list, so the printed function
  // takes no arguments.
  const parameters =
    body.kind === 'file' ? ['file'] : Array.from({ length: files }, (_, index) => `file${index + 1}`)
  // method, url and data are JavaScript source and go into templates without further quoting,
  // while headers are still raw pairs. A resolved timeout of 1500 gives timeout 1500 for the code
  // and seconds 1.5 for the messages.
  return {
    method: q(method),
    url: q(url),
    headers: isOnServer ? headers : filterBrowserHeaders(headers),
    parameters,
    formData: spaced(formData(body, parameters)),
    data: bodyExpression(body),
    timeout: request.timeoutMs === undefined ? '30_000' : timeoutMs,
    seconds: timeoutMs / 1000,
    isStream: printsAsItArrives(request),
  }
}

/**
 * Hands out the parameters in the order of the file parts. With the parts text, file, file, the
 * first leaves the iterator alone and the others take file1 and file2. If there were fewer names
 * than file parts, the word undefined would be printed as an argument.
 */
function formData(body: OutgoingBody, parameters: string[]): string[] {
  if (body.kind !== 'multipart') return []
  const files = parameters.values()
  return [
    'const formData = new FormData();',
    ...body.parts.map((part) =>
      part.file ? `formData.append(${q(part.name)}, ${files.next().value});` : formText(part),
    ),
  ]
}

/** Only what could be a file has a type in a form; without a name of its own it would be called "blob". */
export const formText = ({ name, text, type }: Part): string => {
  // A field meta with text 1 and type text/plain gives formData.append("meta", new Blob(["1"], {
  // type: "text/plain" }), "meta"). Without a type it is just formData.append("meta", "1").
  const value = type ? `new Blob([${q(text)}], { type: ${q(type)} }), ${q(name)}` : q(text)
  return `formData.append(${q(name)}, ${value});`
}

/**
 * Returns undefined when the body option must be left out. The words formData and file are also
 * compared against in jquery and axios, so a change here has to reach those tests. A JSON literal
 * may span several lines, which is why callers split the result at line breaks.
 */
function bodyExpression(body: OutgoingBody): string | undefined {
  if (body.kind === 'multipart') return 'formData'
  if (body.kind === 'file') return 'file'
  if (body.kind !== 'text') return undefined
  // The printed program serializes the JSON literal itself, so the text sent is what
  // JSON.stringify makes of it and need not match the spacing of body.text.
  return body.json ? `JSON.stringify(${quoteJson(body.json)})` : q(body.text)
}

/**
 * Header names that a page's script may not set. The anchors make it match whole names, so cookie
 * and cookie2 are caught but cookies is not, while proxy- and sec- catch whatever begins that way.
 * There is no i flag, so a name has to be in lower case when it is tested.
 */
const refusedByBrowsers =
  /^(accept-(charset|encoding)|access-control-request-(headers|method)|connection|content-length|cookie2?|date|dnt|expect|host|keep-alive|origin|permissions-policy|referer|te|trailer|transfer-encoding|upgrade|via|proxy-.*|sec-.*)$/

const filterBrowserHeaders = (headers: Pair[]): Pair[] =>
  headers.filter(([name]) => !refusedByBrowsers.test(headerKey(name)))

/**
 * append keeps repeated names, where set would replace the earlier value.
 */
const appended = (headers: Pair[]): string[] =>
  headers.map(([name, value]) => `headers.append(${q(name)}, ${q(value)});`)

/** "get_users_by_id" for GET /users/{id}. */
function functionNameFor({ method, path }: SnippetRequest): string {
  // /users/{id} first becomes /users/_by_id; runs of other characters then shrink to one
  // underscore and the ends are trimmed, which leaves users_by_id. Different paths can end in the
  // same name, as /a-b and /a_b do.
  const words = path
    .replace(/\{[^}]+\}/g, (placeholder) => `_by_${placeholder.slice(1, -1)}`)
    .replace(/[^a-z\d]+/gi, '_')
    .replace(/^_+|_+$/g, '')
  // The path / leaves no words, so GET there becomes get_request. The last replace covers methods
  // with punctuation, such as M-SEARCH, which would break the identifier.
  const name = `${normalizeMethod(method)}_${words || 'request'}`.toLowerCase().replace(/\W/g, '_')
  return /^\d/.test(name) ? `_${name}` : name
}

/**
 * Leaves the brace open for the template to close. xhr strips the word async and its space from
 * the result, so both forms have to keep that spelling.
 */
const signature = (name: string, parameters: string[]): string[] =>
  parameters.length > 0
    ? [`export async function ${name}(`, ...oneEach(parameters), ') {']
    : [`export async function ${name}() {`]

const oneEach = (parameters: string[]): string[] =>
  parameters.map((parameter, index) => `  ${parameter}${index < parameters.length - 1 ? ',' : ''}`)

/**
 * With validateStatus returning true, Axios hands over error answers too, and axiosText turns them
 * into an Error that includes the body. The stream variant leaves that option out, so Axios itself
 * rejects a bad status. The identity transformResponse keeps JSON text from being parsed.
 * Streaming names the fetch adapter, because the XMLHttpRequest one has no readable stream to
 * offer.
 */
export function axios(request: SnippetRequest, isOnServer = false): string[] {
  const name = functionNameFor(request)
  const { method, url, headers, parameters, formData, data, timeout, isStream } = inBrowser(
    request,
    isOnServer,
  )
  // A zero timeout is passed on as it is, which Axios takes as no limit. The closing call is ready
  // to run when no files are needed; otherwise it stays a comment, since a File has to come from
  // the caller.
  return code`
    // Requires a modern browser with File, FormData, Headers, and AbortController.
    // Requires Axios 1.7.x.
    // Install: npm install axios@^1.7
    // Axios/browser header handling may combine repeated header values.
    // Browser code cannot read local filesystem paths; pass each multipart file as a File argument.

    import axios, { AxiosError } from "axios";

    export async function ${name}(
    ${oneEach(parameters)}
    ) {
      ${formData}
      const headers = new Headers();
      ${appended(headers)}

      const response = await axios.request({
        method: ${method},
        url: ${url},
        headers,
        ${
          // As a file its own type would win over that of the request.
          data !== undefined && `data: ${data === 'file' ? 'await file.arrayBuffer()' : data},`.split('\n')
        }
        timeout: ${timeout},
        ${isStream ? ['adapter: "fetch",', 'responseType: "stream",'] : ['responseType: "text",', 'transformResponse: [(value) => value],', 'validateStatus: () => true,']}
      });

      ${isStream ? readChunks('response.data') : axiosText}
    }

    ${parameters.length > 0 ? callWithFiles(name, parameters) : callWithoutFiles(name)}
  `
}

/**
 * Backticks and placeholders are escaped so that they reach the printed program, where response
 * exists, and are not evaluated here.
 */
const axiosText = code`
  const responseText =
    typeof response.data === "string"
      ? response.data
      : String(response.data ?? "");

  if (response.status < 200 || response.status >= 300) {
    throw new Error(
      \`HTTP \${response.status} \${response.statusText}: \${responseText}\`,
    );
  }

  console.log(responseText);
`

const callWithFiles = (name: string, parameters: string[]): string[] => [
  '// Call the exported function with browser File objects:',
  `// ${name}(${parameters.join(', ')}).catch(console.error);`,
]

const callWithoutFiles = (name: string): string[] => code`
  ${name}().catch((error) => {
    if (error instanceof AxiosError) {
      console.error(error.message);
    } else {
      console.error(error);
    }
  });
`

/** Prints an answer that may never end. */
const readChunks = (stream: string): string[] => code`
  const reader = ${stream}.pipeThrough(new TextDecoderStream()).getReader();

  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    console.log(part.value);
  }
`

/**
 * Needs a function around it with response in scope. The return is essential: once the chunks are
 * consumed, the code that follows could not read the same body again with text(). A failed status
 * skips the loop and falls through to that code, which reports it.
 */
export const printChunks = code`
  if (response.ok) {
    ${readChunks('response.body')}
    return;
  }

`

/**
 * The exported name hides the global fetch within this module, but the call in the template is
 * printed text and meets the global one when it runs. The timer is cleared in finally, after the
 * body has been read, so the deadline covers the download as well. At zero timeoutId is undefined,
 * which clearTimeout ignores.
 */
export function fetch(request: SnippetRequest, isOnServer = false): string[] {
  const { method, url, headers, parameters, formData, data, timeout, seconds, isStream } = inBrowser(
    request,
    isOnServer,
  )
  // abort() without a reason rejects with a DOMException named AbortError, which the printed catch
  // turns into the timeout message. For 1500 ms that message says 1.5 seconds.
  const deadline = code`
    const timeoutId = globalThis.setTimeout(
      () => controller.abort(),
      ${timeout},
    );
  `
  return code`
    // Requires a modern browser with Fetch, FormData, File, Headers, and AbortController.
    // Fetch may combine repeated header values according to the browser header model.
    // Multipart files must be supplied as browser File arguments; local paths are inaccessible.

    ${signature('sendRequest', parameters)}
      ${formData}
      const headers = new Headers();
      ${appended(headers)}

      const controller = new AbortController();
      ${seconds === 0 ? ['const timeoutId = undefined; /* No request deadline. */'] : deadline}

      try {
        const response = await fetch(${url}, {
          method: ${method},
          headers,
          ${data !== undefined && `body: ${data},`.split('\n')}
          signal: controller.signal,
        });

        ${isStream && printChunks}
        const responseText = await response.text();

        if (!response.ok) {
          throw new Error(
            \`HTTP \${response.status} \${response.statusText}: \${responseText}\`,
          );
        }

        return responseText;
      } catch (error) {
        if (error instanceof DOMException && error.name === "AbortError") {
          throw new Error("Request timed out after ${seconds} seconds", {
            cause: error,
          });
        }

        throw error;
      } finally {
        globalThis.clearTimeout(timeoutId);
      }
    }
  `
}

/**
 * No status check is printed, since ofetch throws on an error status by itself. retry: 0 switches
 * off its automatic repeats. The await after return keeps a rejection inside the try, so that the
 * catch can wrap it. The signal is left out at zero, because AbortSignal.timeout(0) would cancel
 * almost at once.
 */
export function ofetch(request: SnippetRequest, isOnServer = false): string[] {
  const { method, url, headers, parameters, formData, data, timeout, seconds, isStream } = inBrowser(
    request,
    isOnServer,
  )
  return code`
    // Requires a modern browser with FormData, File, Headers, and AbortSignal.timeout().
    // Requires ofetch 1.4+.
    // Install: npm install ofetch@^1.4
    // Fetch may combine repeated headers according to its header model.
    // Multipart files must be supplied as File arguments; browsers cannot read local paths.

    import { ofetch } from "ofetch";

    ${signature(functionNameFor(request), parameters)}
      ${formData}
      const headers = new Headers();
      ${appended(headers)}

      try {
        ${isStream ? 'const stream =' : 'return'} await ofetch(
          ${url},
          {
            method: ${method},
            headers,
            ${data !== undefined && `body: ${data},`.split('\n')}
            ${seconds > 0 && [`signal: AbortSignal.timeout(${timeout}),`]}
            responseType: ${isStream ? '"stream"' : '"text"'},
            retry: 0,
          },
        );
        ${isStream && readChunks('stream')}
      } catch (error) {
        if (error instanceof Error) {
          throw new Error(\`Request failed: \${error.message}\`, {
            cause: error,
          });
        }

        throw new Error("Request failed with an unknown error", {
          cause: error,
        });
      }
    }
  `
}

/**
 * processData: false stops jQuery from turning the body into a query string, and contentType:
 * false lets the browser write the multipart header with its boundary. The printed catch sees two
 * sorts of value: a jqXHR with a numeric status becomes an Error, while an Error thrown in then
 * has no status and is passed on unchanged. $.ajax wants a plain object of headers, hence
 * Object.fromEntries.
 */
export function jquery(request: SnippetRequest): string[] {
  const { method, url, headers, parameters, formData, data, timeout, isStream } = inBrowser(request)
  return code`
    // Requires a modern browser with FormData, File, and Headers.
    // Requires jQuery 3.7.1+.
    // Install: npm install jquery@^3.7.1
    // Browser and jQuery header handling may combine repeated header values.
    // Multipart files must be supplied as File arguments; browser code cannot read local paths.

    function sendRequest(${parameters.join(', ')}) {
      ${formData}
      const headers = new Headers();
      ${appended(headers)}

      return $.ajax({
        url: ${url},
        method: ${method},
        headers: Object.fromEntries(headers.entries()),
        timeout: ${timeout},
        ${data !== undefined && [...`data: ${data},`.split('\n'), 'processData: false,']}
        ${data === 'formData' && ['contentType: false,']}
        dataType: "text",
        ${isStream && ['xhrFields: { onprogress: (event) => console.log(event.currentTarget.responseText) },']}
      })
        .then(function (responseText, _textStatus, jqXHR) {
          if (jqXHR.status < 200 || jqXHR.status >= 300) {
            throw new Error(
              \`HTTP \${jqXHR.status} \${jqXHR.statusText}: \${responseText}\`,
            );
          }

          console.log(responseText);
          return responseText;
        })
        .catch(function (jqXHR) {
          if (typeof jqXHR?.status !== "number") {
            throw jqXHR;
          }

          const statusText =
            typeof jqXHR.statusText === "string" ? jqXHR.statusText : "";
          const responseText =
            typeof jqXHR.responseText === "string" ? jqXHR.responseText : "";
          throw new Error(\`HTTP \${jqXHR.status} \${statusText}: \${responseText}\`);
        });
    }
  `
}

/**
 * The printed function builds its own Promise, so async is taken off the signature. open has to
 * come before setRequestHeader, which throws on an unopened request, and the handlers are attached
 * before send. A timeout of 0 means no limit. Without a body send gets null.
 */
export function xhr(request: SnippetRequest): string[] {
  const { method, url, headers, parameters, formData, data, timeout, seconds, isStream } = inBrowser(request)
  return code`
    // Requires a modern browser with XMLHttpRequest, FormData, and File.
    // Browsers may combine repeated request headers set through XMLHttpRequest.
    // Multipart files must be supplied as File arguments; browsers cannot read local paths.

    ${signature('sendRequest', parameters).map((line) => line.replace('async ', ''))}
      return new Promise((resolve, reject) => {
        ${formData}
        const xhr = new XMLHttpRequest();
        xhr.open(${method}, ${url}, true);
        xhr.timeout = ${timeout};
        xhr.responseType = "text";
        ${headers.map(([name, value]) => `xhr.setRequestHeader(${q(name)}, ${q(value)});`)}

        ${isStream && ['xhr.onprogress = () => console.log(xhr.responseText);']}
        xhr.onload = () => {
          if (xhr.status >= 200 && xhr.status < 300) {
            resolve(xhr.responseText);
          } else {
            reject(
              new Error(
                \`HTTP \${xhr.status} \${xhr.statusText}: \${xhr.responseText}\`,
              ),
            );
          }
        };
        xhr.onerror = () => reject(new Error("Network request failed"));
        xhr.ontimeout = () =>
          reject(new Error("Request timed out after ${seconds} seconds"));
        xhr.onabort = () => reject(new Error("Request aborted"));

        ${`xhr.send(${data ?? 'null'});`.split('\n')}
      });
    }
  `
}
