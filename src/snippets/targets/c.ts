/*
 * Turns a request into the source of a C program that sends it with libcurl. `outgoing` splits the
 * request into method, URL, headers and body, and the body's `kind` then steers which type header
 * is set, which options carry the data and what is freed at the end. The helpers emit statements
 * that share the C variables `curl`, `headers` and `form`, so a name changed in one template must
 * change in the others.
 */
import { code, spaced } from '../code'
import { quoteC as q, quoteLinesC } from '../literals'
import { pathNotes } from '../notes'
import { curlHeader, headerKey, type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { curlTimeoutMs } from '../timeout'

export function libcurl(request: SnippetRequest): string[] {
  const timeoutMs = curlTimeoutMs(request)
  const { method, url, headers, headersBesideType, body } = outgoing(request, { emptyBody: true })
  // A body with its own media type supplies the Content-Type, so the list without the request's
  // type is used; otherwise two would go out.
  const sent = [...('mediaType' in body ? headersBesideType : headers), ...typeOf(body, headers)]
  return code`
    /* Build: cc example.c -o example $(pkg-config --cflags --libs libcurl) */
    ${pathNotes(body).map((note) => `/* ${note} */`)}

    #include <curl/curl.h>
    #include <stdio.h>

    int main(void) {
      CURL *curl = curl_easy_init();
      ${timeoutMs === 0 && ['setvbuf(stdout, NULL, _IONBF, 0); /* Shows what arrives at once. */']}

      curl_easy_setopt(curl, CURLOPT_URL, ${q(url)});
      curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, ${q(method)});
      ${method === 'HEAD' && ['curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);']}
      curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, ${timeoutMs}L);
      curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);

      ${sent.length > 0 && spaced(setHeaders(sent))}
      ${spaced(setBody(body))}
      CURLcode result = curl_easy_perform(curl);
      long status = 0;
      curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
      if (result != CURLE_OK) {
        fprintf(stderr, "%s\n", curl_easy_strerror(result));
      } else if (status >= 300) {
        fprintf(stderr, "HTTP %ld\n", status);
      }

      ${body.kind === 'multipart' && ['curl_mime_free(form);']}
      ${sent.length > 0 && ['curl_slist_free_all(headers);']}
      curl_easy_cleanup(curl);
      return result != CURLE_OK || status >= 300;
    }
  `
}

/** The request's own type for an empty body wins: two would contradict each other. */
function typeOf(body: OutgoingBody, headers: Pair[]): Pair[] {
  if ('mediaType' in body) return [['Content-Type', body.mediaType]]
  const isTyped = headers.some(([name]) => headerKey(name) === 'content-type')
  // libcurl labels data from CURLOPT_POSTFIELDS as a URL-encoded form unless a Content-Type is
  // given, so an empty body without one gets `text/plain`.
  return body.kind === 'empty' && !isTyped ? [['Content-Type', 'text/plain']] : []
}

const setHeaders = (headers: Pair[]): string[] => code`
  struct curl_slist *headers = NULL;
  ${headers.map((header) => `headers = curl_slist_append(headers, ${q(curlHeader(header))});`)}
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
`

function setBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'multipart':
      return code`
        curl_mime *form = curl_mime_init(curl);
        curl_mimepart *part;
        ${body.parts.flatMap(addPart)}
        curl_easy_setopt(curl, CURLOPT_MIMEPOST, form);
      `
    // Seeking to the end lets `ftell` give the size, and `rewind` must follow or nothing would be
    // left to read. CURLOPT_UPLOAD alone would mean PUT; CURLOPT_CUSTOMREQUEST keeps the request's
    // method.
    case 'file':
      return code`
        FILE *upload = fopen(${q(body.file.path)}, "rb");
        if (!upload) {
          perror(${q(body.file.path)});
          return 1;
        }
        fseek(upload, 0, SEEK_END);
        curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
        curl_easy_setopt(curl, CURLOPT_READDATA, upload);
        curl_easy_setopt(curl, CURLOPT_INFILESIZE_LARGE, (curl_off_t)ftell(upload));
        rewind(upload);
      `
    // Text and empty bodies end here. The closing `);` is glued to the last literal: the lines
    // `"a"` and `"b"` become `"a"` and `"b");`, which C joins into one string.
    default:
      return code`
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS,
          ${quoteLinesC(body.kind === 'text' ? body.text : '')
            .join('\n')
            .concat(');')
            .split('\n')}
      `
  }
}

/**
 * `curl_mime_filedata` also sets a remote name taken from the path, so `curl_mime_filename` has to
 * come after it to win. A text part without a type gets no type line, which is why `type!` holds.
 */
const addPart = ({ name, text, type, file }: Part): string[] => code`
  part = curl_mime_addpart(form);
  curl_mime_name(part, ${q(name)});
  ${
    file
      ? [`curl_mime_filedata(part, ${q(file.path)});`, `curl_mime_filename(part, ${q(file.name)});`]
      : [`curl_mime_data(part, ${q(text)}, CURL_ZERO_TERMINATED);`]
  }
  ${(file || type) && [`curl_mime_type(part, ${q(file?.type ?? type!)});`]}
`
