/*
 * Builds an OCaml program that sends one request with cohttp on Lwt. cohttp holds the template,
 * and createBody supplies the `let` bindings that go between the headers and the call, using
 * addPart for multipart pieces.
 */
import { code } from '../code'
import { quoteOcaml as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import { partHeaders } from '../part-headers'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

export function cohttp(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  // `Lwt_unix.with_timeout` takes a float, and OCaml does not turn an int into one: 30000 gives
  // `30.0`, while 1500 is already `1.5`.
  const seconds = timeoutMs % 1000 === 0 ? `${timeoutMs / 1000}.0` : timeoutMs / 1000
  const { method, url, headers, body } = outgoing(request)
  // The answer is printed before the status is checked, so the text of an error answer is shown as
  // well. `~body` is passed only when createBody has bound that name.
  return code`
    (* Requires OCaml 4.14 or later. Install: opam install cohttp-lwt-unix *)
    (* Compile: ocamlfind ocamlopt -thread -linkpkg -package cohttp-lwt-unix main.ml -o request *)
    ${pathNotes(body).map((note) => `(* ${withoutLiterals(note)} *)`)}

    open Lwt.Syntax

    let send () =
      let headers = Cohttp.Header.of_list [
        ${headers.map(([name, value]) => `(${q(name)}, ${q(value)});`)}
      ] in
      ${createBody(body)}
      let* response, answer =
        Cohttp_lwt_unix.Client.call ~headers ${body.kind === 'none' ? '' : '~body '}${methodOf(method)}
          (Uri.of_string ${q(url)})
      in
      let* () = Lwt_stream.iter_s Lwt_io.print (Cohttp_lwt.Body.to_stream answer) in
      let status = Cohttp.Code.code_of_status (Cohttp.Response.status response) in
      if status >= 300 then failwith (Printf.sprintf "HTTP %d" status);
      Lwt.return_unit

    let () = Lwt_main.run (${timeoutMs === 0 ? 'send ()' : `Lwt_unix.with_timeout ${seconds} send`})
  `
}

/**
 * Cohttp has a variant for each of these methods; another, such as PURGE, is carried as a string
 * in `Other`, with parentheses to keep it one argument.
 */
const methodOf = (method: string): string =>
  /^(?:GET|HEAD|POST|PUT|DELETE|PATCH|OPTIONS|CONNECT|TRACE)$/.test(method)
    ? `\`${method}`
    : `(\`Other ${q(method)})`

/** OCaml reads literals even in comments, and misses their ends there. */
const withoutLiterals = (text: string): string => text.replace(/["{]/g, "'")

/**
 * Gives the OCaml expression that reads the file, not its contents.
 */
const readFile = (path: string): string => `In_channel.with_open_bin ${q(path)} In_channel.input_all`

function createBody(body: OutgoingBody): string[] {
  if (body.kind === 'text') return [`let body = Cohttp_lwt.Body.of_string ${q(body.text)} in`]
  if (body.kind === 'file') return [`let body = Cohttp_lwt.Body.of_string (${readFile(body.file.path)}) in`]
  if (body.kind !== 'multipart') return []
  // Without `Random.self_init` each run would draw the same boundary. The second `headers` shadows
  // the first, so the call picks up the Content-Type.
  return code`
    Random.self_init ();
    let boundary = Printf.sprintf "form-%x%x" (Random.bits ()) (Random.bits ()) in
    let headers =
      Cohttp.Header.add headers "Content-Type" ("multipart/form-data; boundary=" ^ boundary)
    in
    let body = Cohttp_lwt.Body.of_string_list [
      ${body.parts.flatMap(addPart)}
      "--"; boundary; "--\r\n";
    ] in
  `
}

/**
 * Yields list elements rather than one string. The lone `"\r\n"` ends the part's headers and must
 * come before the contents.
 */
const addPart = (part: Part): string[] => code`
  "--"; boundary; "\r\n";
  ${partHeaders(part).map((header) => `${q(`${header}\r\n`)};`)}
  "\r\n"; ${part.file ? readFile(part.file.path) : q(part.text)}; "\r\n";
`
