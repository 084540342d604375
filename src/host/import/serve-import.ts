import { errorText } from '../../base/error-text'
import { convertSource } from '../../workspace/model/import/convert-source'
import type { Host } from '../host'

/** Turns what other tools write into OpenAPI documents. */
export function serveImport(host: Host): void {
  host.handle('import:convert', ({ kind, text }) => {
    try {
      return { success: true, ...convertSource(kind, text) }
    } catch (error) {
      return { success: false, error: errorText(error) }
    }
  })
}
