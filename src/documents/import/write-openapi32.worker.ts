import { errorText } from '../../base/error-text'
import type { JsonObject } from '../../base/record'
import { writeOpenApi32 } from '../../openapi/import/write-openapi32'

export interface WriteRequest {
  text: string | Blob
  /** What the text was turned into, when it is no OpenAPI document itself. */
  document?: JsonObject
}
export type WriteAnswer = { value: string } | { error: string }

addEventListener('message', async ({ data }: MessageEvent<WriteRequest>) => {
  postMessage(
    await write(data).then(
      (value): WriteAnswer => ({ value }),
      (error): WriteAnswer => ({ error: errorText(error) }),
    ),
  )
})

async function write({ text, document }: WriteRequest): Promise<string> {
  const source = typeof text === 'string' ? text : await text.text()
  return writeOpenApi32(document ?? source, source)
}
