import { errorText } from '../../base/error-text'
import type { JsonObject } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import { withWholeServers } from '../../openapi/import/at-address'
import { writeOpenApi32 } from '../../openapi/import/write-openapi32'
import { parseSpec } from '../../openapi/parse-spec'
import { withOtherFiles } from '../../openapi/reading/join-files'
import { lostComments } from '../../openapi/text/comments'
import { readNotation } from '../../openapi/text/notation'
import { upgradeText } from '../../openapi/upgrade/upgrade-text'

export interface WriteRequest {
  text: string | Blob
  /** What the text was turned into, when it is no OpenAPI document itself. */
  document?: JsonObject
  /** Where the text was found. */
  address?: string
  /** Others from there, by their paths from the root; empty where there is none. */
  files?: Record<string, string>
}
export type WriteAnswer =
  { value: string; lostComments?: string[] } | { error: string } | { missing: string[] }

addEventListener('message', async ({ data }: MessageEvent<WriteRequest>) => {
  postMessage(await write(data).catch((error): WriteAnswer => ({ error: errorText(error) })))
})

async function write({ text, document, address, files = {} }: WriteRequest): Promise<WriteAnswer> {
  const source = typeof text === 'string' ? text : await text.text()
  if (document) return { value: await writeOpenApi32(document, source) }
  if (!address) return { value: await writeOpenApi32(source, source) }
  const missing = new Set<string>()
  const read = async (name: string) => {
    const known = files[name]
    if (known === undefined) missing.add(name)
    // One that is not there costs what stands in it, and not the rest of the document.
    return known ? parseSpec(known).document : {}
  }
  const written = parseSpec(source).document as JsonObject
  const whole = await withOtherFiles(written, new URL(address).pathname.slice(1), read)
  if (missing.size > 0) return { missing: [...missing] }
  const atAddress = (upgraded: OpenApiDocument) => withWholeServers(upgraded, address)
  const value = await (readNotation(source).json
    ? writeOpenApi32(whole, source, atAddress)
    : upgradeText(source, whole, atAddress))
  return { value, lostComments: lostComments(value, source, ...Object.values(files)) }
}
