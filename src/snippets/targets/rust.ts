import { code } from '../code'
import { quoteDoubleBraces as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

export function reqwest(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const duration = timeoutMs === 0 ? 'None' : `Duration::from_millis(${timeoutMs})`
  const { method, url, headers, body } = outgoing(request)
  return code`
    // Requires Rust 1.74 or later.
    // Requires reqwest 0.12 or later.
    //
    // Cargo.toml:
    // reqwest = { version = "0.12", features = ["blocking", "multipart"] }
    //
    // Repeated request headers and multipart fields are preserved in order.
    ${pathNotes(body).map((note) => `// ${note}`)}

    use reqwest::blocking::Client;
    use reqwest::header::{HeaderMap, HeaderName, HeaderValue};
    use reqwest::Method;
    ${body.kind === 'multipart' && ['use std::fs::File;']}
    use std::error::Error;
    use std::io;
    use std::time::Duration;


    fn main() -> Result<(), Box<dyn Error>> {
        let client = Client::builder()
            .connect_timeout(${duration})
            .timeout(${duration})
            .build()?;

            let mut headers = HeaderMap::new();
            ${headers.flatMap(
              ([name, value]) => code`
                {
                    let name = HeaderName::from_bytes(${q(name)}.as_bytes())?;
                    let value = HeaderValue::from_str(${q(value)})?;
                    headers.append(name, value);
                }
              `,
            )}

            let method = Method::from_bytes(${q(method)}.as_bytes())?;
            ${buildBody(body)}

        let request = client
            .request(method, ${q(url)})
            .headers(headers)
            ${body.kind === 'multipart' && ['.multipart(multipart_form)']}
            ${'mediaType' in body && ['.body(request_body)']}
            .build()?;

        let response = client.execute(request)?;
        let status = response.status();
        let response_body = response.text()?;

        if !status.is_success() {
            return Err(io::Error::other(format!(
                "HTTP {}: {}",
                status,
                response_body,
            ))
            .into());
        }

        println!("{}", response_body);
        Ok(())
    }
  `
}

function buildBody(body: OutgoingBody): string[] {
  if (body.kind === 'text') return ['', `let request_body = ${q(body.text)}.to_owned();`]
  if (body.kind === 'file') return ['', `let request_body = std::fs::read(${q(body.file.path)})?;`]
  if (body.kind !== 'multipart') return []
  return [
    '',
    'let mut multipart_form = reqwest::blocking::multipart::Form::new();',
    ...body.parts.flatMap(addPart),
  ]
}

function addPart({ name, text, type, file }: Part): string[] {
  if (file) {
    return code`
        {
            let file = File::open(${q(file.path)})?;
            let part = reqwest::blocking::multipart::Part::reader(file)
                .file_name(${q(file.name)})
                .mime_str(${q(file.type)})?;
            multipart_form = multipart_form.part(
                ${q(name)},
                part,
            );
        }
      `
  }
  return type
    ? code`
        multipart_form = multipart_form.part(
            ${q(name)},
            reqwest::blocking::multipart::Part::text(${q(text)})
                .mime_str(${q(type)})?,
        );
      `
    : code`
        multipart_form = multipart_form.text(
            ${q(name)},
            ${q(text)}.to_owned(),
        );
      `
}
