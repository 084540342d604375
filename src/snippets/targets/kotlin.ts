import { code } from '../code'
import { quoteJavaKotlin as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

export function okHttp(request: SnippetRequest): string[] {
  const duration = `Duration.ofMillis(${resolveTimeoutMs(request)}L)`
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  return code`
    ${importsFor(body)}

    // Requires JDK 17+, Kotlin 1.9+, and OkHttp 4.12.0.
    // Dependency: com.squareup.okhttp3:okhttp:4.12.0
    // Compile: kotlinc Main.kt -cp okhttp-4.12.0.jar:okio-jvm-3.6.0.jar -include-runtime -d main.jar
    // Run: java -cp main.jar:okhttp-4.12.0.jar:okio-jvm-3.6.0.jar MainKt
    // OkHttp addHeader() preserves repeated request-header values.
    ${pathNotes(body).map((note) => `// ${note}`)}

    fun main() {
      val client = OkHttpClient.Builder()
        .connectTimeout(${duration})
        .readTimeout(${duration})
        .writeTimeout(${duration})
        .callTimeout(${duration})
        .build()

      ${createBody(body)}

      val httpRequest = Request.Builder()
        .url(${q(url)})
        ${headersBesideType.map(([name, value]) => `.addHeader(${q(name)}, ${q(value)})`)}
        .method(${q(method)}, body)
        .build()

      try {
        client.newCall(httpRequest).execute().use { response ->
          val responseText = response.body?.string().orEmpty()

          if (!response.isSuccessful) {
            throw IllegalStateException(
              "HTTP \${response.code} \${response.message}: $responseText"
            )
          }

          println(responseText)
        }
      } finally {
        client.dispatcher.executorService.shutdown()
        client.connectionPool.evictAll()
        client.cache?.close()
      }
    }
  `
}

const forFiles = [
  'java.io.File',
  'okhttp3.MediaType.Companion.toMediaType',
  'okhttp3.RequestBody.Companion.asRequestBody',
]
const importsByBody: Record<OutgoingBody['kind'], string[]> = {
  none: [],
  empty: ['okhttp3.RequestBody.Companion.toRequestBody'],
  text: ['okhttp3.MediaType.Companion.toMediaType', 'okhttp3.RequestBody.Companion.toRequestBody'],
  file: forFiles,
  multipart: [...forFiles, 'okhttp3.MultipartBody'],
}

const importsFor = (body: OutgoingBody): string[] =>
  [
    'java.time.Duration',
    'okhttp3.OkHttpClient',
    'okhttp3.Request',
    'okhttp3.RequestBody',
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
      return ['val body: RequestBody? = null']
    case 'empty':
      return ['val body: RequestBody =', '  "".toRequestBody(null)']
    case 'text':
      return [
        'val body: RequestBody =',
        `  ${q(body.text)}.toRequestBody(${q(body.mediaType)}.toMediaType())`,
      ]
    case 'file':
      return [
        'val body: RequestBody =',
        `  File(${q(body.file.path)}).asRequestBody(${q(body.mediaType)}.toMediaType())`,
      ]
    case 'multipart':
      return code`
        val body: RequestBody = MultipartBody.Builder()
          .setType(MultipartBody.FORM)
          ${body.parts.flatMap(addPart)}
          .build()
      `
  }
}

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
