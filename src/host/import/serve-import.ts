import { convertSource } from '../../openapi/import/convert-source'
import { answering } from '../answering'
import type { Host } from '../host'

/** Turns what other tools write into OpenAPI documents. */
export function serveImport(host: Host): void {
  host.handle('import:convert', ({ kind, text }) => answering(() => convertSource(kind, text)))
}
