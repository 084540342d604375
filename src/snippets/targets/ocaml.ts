import { code } from '../code'
import { quoteDoubleBraces as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

export function cohttp(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const seconds = timeoutMs % 1000 === 0 ? `${timeoutMs / 1000}.0` : timeoutMs / 1000
  const { method, url, headers, body } = outgoing(request)
  const [uuidmInstall, uuidmPackage] = body.kind === 'multipart' ? [' uuidm', ',uuidm'] : ['', '']
  return code`
    (* Requires OCaml 5.1+, cohttp-lwt-unix 6.x, lwt 5.x, and uri 4.x. *)
    (* Install: opam install cohttp-lwt-unix lwt uri${uuidmInstall} *)
    (* Compile: ocamlfind ocamlopt -thread -linkpkg -package cohttp-lwt-unix,lwt.unix,uri${uuidmPackage} main.ml -o request *)
    (* Cohttp Header.add preserves repeated header fields. *)
    ${pathNotes(body).map((note) => `(* ${withoutLiterals(note)} *)`)}

    open Lwt.Infix

    exception Http_error of int * string

    let read_file path =
      let channel = open_in_bin path in
      Fun.protect
        ~finally:(fun () -> close_in_noerr channel)
        (fun () -> really_input_string channel (in_channel_length channel))

    let quote_multipart_value value =
      let buffer = Buffer.create (String.length value) in
      String.iter
        (function
          | '"' -> Buffer.add_string buffer "\\\""
          | '\\' -> Buffer.add_string buffer "\\\\"
          | character when Char.code character < 32 || Char.code character = 127 ->
              Buffer.add_char buffer ' '
          | character -> Buffer.add_char buffer character)
        value;
      Buffer.contents buffer

    let safe_media_type value =
      let is_safe character =
        Char.code character >= 33 && Char.code character <= 126
      in
      let safe = String.of_seq (Seq.filter is_safe (String.to_seq value)) in
      if safe = "" then "application/octet-stream" else safe

    let method_of_string value =
      match String.uppercase_ascii value with
      | "GET" -> \`GET
      | "HEAD" -> \`HEAD
      | "POST" -> \`POST
      | "PUT" -> \`PUT
      | "DELETE" -> \`DELETE
      | "PATCH" -> \`PATCH
      | "OPTIONS" -> \`OPTIONS
      | "CONNECT" -> \`CONNECT
      | "TRACE" -> \`TRACE
      | other -> \`Other other

    let add_headers headers values =
      List.fold_left
        (fun headers (name, value) -> Cohttp.Header.add headers name value)
        headers values

    let run_request () =
      let uri = Uri.of_string ${q(url)} in
      let http_method = method_of_string ${q(method)} in
      let headers =
        add_headers (Cohttp.Header.init ()) [
          ${headers.map(([name, value]) => `(${q(name)}, ${q(value)});`)}
        ]
      in
      ${createBody(body)}
      Cohttp_lwt_unix.Client.call
        ~headers
        ~body:request_body
        http_method
        uri
      >>= fun (response, response_body) ->
      Cohttp_lwt.Body.to_string response_body >>= fun response_text ->
      let status_code =
        Cohttp.Code.code_of_status (Cohttp.Response.status response)
      in
      if status_code < 200 || status_code > 299 then
        Lwt.fail (Http_error (status_code, response_text))
      else
        Lwt_io.print response_text

    let run () =
      ${timeoutMs === 0 ? 'run_request ()' : `Lwt_unix.with_timeout ${seconds} run_request`}

    let report_error error =
      let message =
        match error with
        | Http_error (status, body) ->
            Printf.sprintf "HTTP status %d: %s" status body
        | Lwt_unix.Timeout -> "Request timed out"
        | other -> Printexc.to_string other
      in
      Printf.eprintf "Request failed: %s\n" message;
      exit 1

    let () =
      try Lwt_main.run (Lwt.catch run report_error)
      with error ->
        prerr_endline ("Request failed: " ^ Printexc.to_string error);
        exit 1
  `
}

/** OCaml reads literals even in comments, and misses their ends there. */
const withoutLiterals = (text: string): string => text.replace(/["{]/g, "'")

function createBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'text':
      return ['let request_body =', `  Cohttp_lwt.Body.of_string ${q(body.text)}`, 'in']
    case 'file':
      return ['let request_body =', `  Cohttp_lwt.Body.of_string (read_file ${q(body.file.path)})`, 'in']
    case 'multipart':
      return code`
        let boundary = "Boundary-" ^ Uuidm.to_string (Uuidm.v \`V4) in
        let buffer = Buffer.create 4096 in
        ${body.parts.flatMap(addPart)}
        Buffer.add_string buffer ("--" ^ boundary ^ "--\r\n");
        let request_body = Cohttp_lwt.Body.of_string (Buffer.contents buffer) in
        let headers =
          Cohttp.Header.add headers "Content-Type"
            ("multipart/form-data; boundary=" ^ boundary)
        in
      `
    default:
      return ['let request_body = Cohttp_lwt.Body.empty in']
  }
}

const addPart = ({ name, text, type, file }: Part, index: number): string[] =>
  file
    ? code`
        Buffer.add_string buffer ("--" ^ boundary ^ "\r\n");
        Buffer.add_string buffer
          ("Content-Disposition: form-data; name=\"" ^ quote_multipart_value ${q(name)}
          ^ "\"; filename=\"" ^ quote_multipart_value ${q(file.name)} ^ "\"\r\n");
        Buffer.add_string buffer
          ("Content-Type: " ^ safe_media_type ${q(file.type)} ^ "\r\n\r\n");
        let file_content_${index} = read_file ${q(file.path)} in
        Buffer.add_string buffer file_content_${index};
        Buffer.add_string buffer "\r\n";
      `
    : code`
        Buffer.add_string buffer ("--" ^ boundary ^ "\r\n");
        Buffer.add_string buffer
          ("Content-Disposition: form-data; name=\"" ^ quote_multipart_value ${q(name)} ^ "\"\r\n${type ? `Content-Type: " ^ ${q(type)} ^ "\\r\\n` : ''}\r\n");
        Buffer.add_string buffer ${q(text)};
        Buffer.add_string buffer "\r\n";
      `
