/*
 * Writes a Rust program that sends the request with the blocking client of reqwest. The optional
 * imports and the Cargo feature follow the same conditions as the code that uses them. For
 * multipart, reqwest makes the boundary and its Content-Type itself, so only the parts are listed
 * here.
 */
import { code } from '../code'
import { quoteRust as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

export function reqwest(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headers, body } = outgoing(request)
  const isMultipart = body.kind === 'multipart'
  // The blocking client has a time limit by default, so None must be written out for 0. The body
  // is copied before error_for_status, which consumes the response.
  return code`
    // Requires reqwest 0.12 or later. Cargo.toml:
    // reqwest = { version = "0.12", features = ["blocking"${isMultipart ? ', "multipart"' : ''}] }
    ${pathNotes(body).map((note) => `// ${note}`)}

    ${isMultipart && ['use reqwest::blocking::multipart::{Form, Part};']}
    use reqwest::blocking::Client;
    use reqwest::Method;
    use std::error::Error;
    ${timeoutMs > 0 && ['use std::time::Duration;']}

    fn main() -> Result<(), Box<dyn Error>> {
        let client = Client::builder()
            .timeout(${timeoutMs > 0 ? `Duration::from_millis(${timeoutMs})` : 'None'})
            .build()?;

        let mut response = client
            .request(${methodOf(method)}, ${q(url)})
            ${headers.map(([name, value]) => `.header(${q(name)}, ${q(value)})`)}
            ${setBody(body)}
            .send()?;

        response.copy_to(&mut std::io::stdout())?;
        response.error_for_status()?;
        Ok(())
    }
  `
}

/**
 * A method without a constant is parsed at run time: PURGE becomes
 * Method::from_bytes("PURGE".as_bytes())?, whose error main returns.
 */
const methodOf = (method: string): string =>
  ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS', 'TRACE'].includes(method)
    ? `Method::${method}`
    : `Method::from_bytes(${q(method)}.as_bytes())?`

function setBody(body: OutgoingBody): string[] {
  if (body.kind === 'text') return [`.body(${q(body.text)})`]
  if (body.kind === 'file') return [`.body(std::fs::read(${q(body.file.path)})?)`]
  if (body.kind !== 'multipart') return []
  return code`
    .multipart(
        Form::new()
            ${body.parts.flatMap(addPart)}
    )
  `
}

function addPart({ name, text, type, file }: Part): string[] {
  if (!file && !type) return [`.text(${q(name)}, ${q(text)})`]
  // Here a file or a type is present, which is why type! holds. file_name replaces the name that
  // Part::file takes from the path.
  return code`
    .part(
        ${q(name)},
        ${file ? `Part::file(${q(file.path)})?.file_name(${q(file.name)})` : `Part::text(${q(text)})`}
            .mime_str(${q(file?.type ?? type!)})?,
    )
  `
}
