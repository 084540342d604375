/*
 * Prints a Kotlin program that sends one described request with OkHttp. The kind of body that
 * outgoing reports picks the imports, the statement that declares body, and whether the method
 * call receives body or null. importsFor and createBody must change together, because an extension
 * function used by one has to be imported by the other.
 */
import { code } from '../code'
import { quoteKotlin as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

/**
 * An empty body is asked for because OkHttp throws when POST, PUT or PATCH has a null one. A read
 * timeout of 0 means no limit. The answer is copied out before check can throw, and use closes the
 * response either way.
 */
export function okHttp(request: SnippetRequest): string[] {
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  return code`
    ${importsFor(body)}

    // Requires OkHttp 4.12. Dependency: com.squareup.okhttp3:okhttp:4.12.0
    ${pathNotes(body).map((note) => `// ${note}`)}

    fun main() {
      val client = OkHttpClient.Builder()
        .readTimeout(Duration.ofMillis(${resolveTimeoutMs(request)}))
        .build()

      ${createBody(body)}
      val request = Request.Builder()
        .url(${q(url)})
        ${headersBesideType.map(([name, value]) => `.addHeader(${q(name)}, ${q(value)})`)}
        .method(${q(method)}, ${body.kind === 'none' ? 'null' : 'body'})
        .build()

      client.newCall(request).execute().use { response ->
        response.body?.byteStream()?.copyTo(System.out)
        check(response.isSuccessful) { "HTTP \${response.code} \${response.message}" }
      }
    }
  `
}

const forFiles = [
  'java.io.File',
  'okhttp3.MediaType.Companion.toMediaType',
  'okhttp3.RequestBody.Companion.asRequestBody',
]
/**
 * Keyed by kind, so a new kind does not pass the type check until it has an entry.
 */
const importsByBody: Record<OutgoingBody['kind'], string[]> = {
  none: [],
  empty: ['okhttp3.RequestBody.Companion.toRequestBody'],
  text: ['okhttp3.MediaType.Companion.toMediaType', 'okhttp3.RequestBody.Companion.toRequestBody'],
  file: forFiles,
  multipart: [...forFiles, 'okhttp3.MultipartBody'],
}

/**
 * A typed text field calls toRequestBody, which the multipart entry lacks. Such a form prints
 * eight imports: three common ones, four from the table and this one.
 */
const importsFor = (body: OutgoingBody): string[] =>
  [
    'java.time.Duration',
    'okhttp3.OkHttpClient',
    'okhttp3.Request',
    ...importsByBody[body.kind],
    ...(body.kind === 'multipart' && body.parts.some(({ type }) => type)
      ? ['okhttp3.RequestBody.Companion.toRequestBody']
      : []),
  ]
    .map((name) => `import ${name}`)
    .sort()

function createBody(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return ['val body = "".toRequestBody(null)']
    case 'text':
      return [`val body = ${q(body.text)}.toRequestBody(${q(body.mediaType)}.toMediaType())`]
    case 'file':
      return [`val body = File(${q(body.file.path)}).asRequestBody(${q(body.mediaType)}.toMediaType())`]
    case 'multipart':
      return code`
        val body = MultipartBody.Builder()
          .setType(MultipartBody.FORM)
          ${body.parts.flatMap(addPart)}
          .build()
      `
  }
}

/**
 * File and text share the media type argument and differ in the receiver. Without a file, type is
 * set, because the first line has returned parts with neither.
 */
function addPart({ name, text, type, file }: Part): string[] {
  if (!file && !type) return [`.addFormDataPart(${q(name)}, ${q(text)})`]
  return code`
    .addFormDataPart(
      ${q(name)},
      ${file ? q(file.name) : 'null'},
      ${file ? `File(${q(file.path)}).asRequestBody` : `${q(text)}.toRequestBody`}(${q(file?.type ?? type!)}.toMediaType())
    )
  `
}
