import { code, spaced } from '../code'
import { quoteC as q } from '../literals'
import { pathNotes } from '../notes'
import { curlHeader, headerKey, type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { curlTimeoutMs } from '../timeout'

export function libcurl(request: SnippetRequest): string[] {
  const timeoutMs = curlTimeoutMs(request)
  const { method, url, headers, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const sent = [...('mediaType' in body ? headersBesideType : headers), ...typeOf(body, headers)]
  const isMultipart = body.kind === 'multipart'
  return code`
    #include <curl/curl.h>
    #include <stdio.h>

    /* Requires libcurl development headers and library. */
    /* Build: cc example.c -o example $(pkg-config --cflags --libs libcurl) */
    /* Proxy and TLS trust settings may be read from the environment. */
    ${pathNotes(body).map((note) => `/* ${note} */`)}

    int main(void) {
      int exit_code = 0;
      CURLcode result;
      long status = 0;
      struct curl_slist *headers = NULL;
      ${isMultipart && ['curl_mime *mime = NULL;']}
      ${body.kind === 'file' && ['FILE *upload = NULL;']}

      if (curl_global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK) {
        fprintf(stderr, "Failed to initialize libcurl\n");
        return 1;
      }

      CURL *curl = curl_easy_init();
      if (!curl) {
        fprintf(stderr, "Failed to create libcurl handle\n");
        curl_global_cleanup();
        return 1;
      }

      ${isMultipart && ['mime = curl_mime_init(curl);', ...orFail('!mime', 'Failed to create multipart body'), '']}
      curl_easy_setopt(curl, CURLOPT_URL, ${q(url)});
      curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, ${q(method)});
      ${method === 'HEAD' && ['curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);']}
      curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, ${timeoutMs}L);
      curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, ${timeoutMs}L);
      curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
      curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
      curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, fwrite);
      curl_easy_setopt(curl, CURLOPT_WRITEDATA, stdout);

      ${spaced(sent.flatMap(appendHeader))}
      ${spaced(setBody(body))}
      if (headers) {
        curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
      }

      result = curl_easy_perform(curl);
      if (result != CURLE_OK) {
        fprintf(stderr, "Request failed: %s\n", curl_easy_strerror(result));
        exit_code = 1;
        goto cleanup;
      }

      ${orFail('curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status) != CURLE_OK', 'Failed to read HTTP status')}

      if (status < 200 || status >= 300) {
        fprintf(stderr, "\nHTTP request failed with status %ld\n", status);
        exit_code = 1;
      }

    cleanup:
      ${isMultipart && ['curl_mime_free(mime);']}
      ${body.kind === 'file' && ['if (upload) fclose(upload);']}
      curl_slist_free_all(headers);
      curl_easy_cleanup(curl);
      curl_global_cleanup();
      return exit_code;
    }
  `
}

const orFail = (failure: string, message: string): string[] => code`
  if (${failure}) {
    fprintf(stderr, "${message}\n");
    exit_code = 1;
    goto cleanup;
  }
`

/** The request's own type for an empty body wins: two would contradict each other. */
function typeOf(body: OutgoingBody, headers: Pair[]): Pair[] {
  if ('mediaType' in body) return [['Content-Type', body.mediaType]]
  const isTyped = headers.some(([name]) => headerKey(name) === 'content-type')
  return body.kind === 'empty' && !isTyped ? [['Content-Type', 'text/plain']] : []
}

const appendHeader = (header: Pair): string[] => code`
  headers = curl_slist_append(headers, ${q(curlHeader(header))});
  ${orFail('!headers', 'Failed to allocate request headers')}
`

function setBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'multipart':
      return [...body.parts.flatMap(addPart), 'curl_easy_setopt(curl, CURLOPT_MIMEPOST, mime);']
    case 'file':
      return code`
        upload = fopen(${q(body.file.path)}, "rb");
        ${orFail('!upload || fseek(upload, 0, SEEK_END) != 0', 'Failed to open request body file')}
        curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
        curl_easy_setopt(curl, CURLOPT_READDATA, upload);
        curl_easy_setopt(curl, CURLOPT_INFILESIZE_LARGE, (curl_off_t)ftell(upload));
        rewind(upload);
      `
    default:
      return code`
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, ${q(body.kind === 'text' ? body.text : '')});
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, (curl_off_t)-1);
      `
  }
}

function addPart({ name, text, type, file }: Part, index: number): string[] {
  const part = `part${index}`
  const failures = file
    ? [
        `curl_mime_filedata(${part}, ${q(file.path)})`,
        `curl_mime_filename(${part}, ${q(file.name)})`,
        `curl_mime_type(${part}, ${q(file.type)})`,
      ]
    : [
        `curl_mime_data(${part}, ${q(text)}, CURL_ZERO_TERMINATED)`,
        ...(type ? [`curl_mime_type(${part}, ${q(type)})`] : []),
      ]
  return code`
    curl_mimepart *${part} = curl_mime_addpart(mime);
    ${orFail(`!${part}`, 'Failed to allocate multipart field')}
    ${orFail(`curl_mime_name(${part}, ${q(name)}) != CURLE_OK`, 'Failed to set multipart field name')}
    ${orFail(failures.map((failure) => `${failure} != CURLE_OK`).join(' ||\n      '), `Failed to configure multipart ${file ? 'file' : 'field'}`)}
  `
}
