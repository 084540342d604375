import { errorText } from '../../base/error-text'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import type { KeptBeside } from '../../openapi/import/convert-source'
import { textOfLostComments } from '../upgrade/lost-comments'
import { downloadImportFile, downloadTimeoutMs } from './download-import-file'
import { type DetectedImport, detectImportFormat, type ImportFormat } from './import-format'
import type { WriteAnswer, WriteRequest } from './write-openapi32.worker'

export type ImportErrorCode = 'empty' | 'too_large' | 'unsupported' | 'desktop' | 'convert' | 'validate'

export class ImportSpecError extends Error {
  override readonly name = 'ImportSpecError'

  constructor(
    readonly code: ImportErrorCode,
    message: string,
  ) {
    super(message)
  }
}

interface Converted {
  document: OpenApiDocument
  beside: KeptBeside
}

export interface ConvertedImport {
  /** Of the new document, ending in ".yaml". */
  name: string
  value: string
  format: ImportFormat
  /** What is lost. */
  warnings: string[]
  /** What the host has made of it. */
  converted?: Converted
}

export const longestSource = 2_000_000

/**
 * Turns a file of any supported format into an OpenAPI 3.2 document; one that has faults stays as it is. Every failure is
 * an `ImportSpecError`.
 *
 * @param text its beginning is enough for an OpenAPI document, which the worker reads itself
 * @param address where it was found: what it refers to lies there, too
 */
export async function convertImport(
  file: File,
  text: string,
  given?: DetectedImport | ImportFormat,
  address?: string,
): Promise<ConvertedImport> {
  if (!text.trim()) throw new ImportSpecError('empty', 'File is empty.')
  const detected = typeof given === 'object' ? given : detectImportFormat(file.name, text)
  const format = typeof given === 'string' ? given : detected.format
  switch (format) {
    case 'openapi': {
      const name = file.name.replace(/\.[^.]*$/, '') || i18n.t('import.unnamed')
      try {
        const { value, warnings } = await writeWhole({ text: file, address })
        return { name: `${name}.yaml`, value, format, warnings }
      } catch (error) {
        // Whoever wants to mend it has to see it: the editor marks what is wrong.
        return { name: file.name || name, value: await file.text(), format, warnings: [errorText(error)] }
      }
    }
    case 'curl':
    case 'postman': {
      const converted = await convertByHost(format, text)
      const isCurl = format === 'curl'
      const name = isCurl ? i18n.t('import.curlRequests') : detected.collectionName || 'Postman Collection'
      const { document: made, beside } = converted
      const document = isCurl ? { ...made, info: { ...made.info, title: name } } : made
      const { value } = await writeWhole({ document, text })
      return { name: `${name}.yaml`, value, format, warnings: beside.warnings, converted }
    }
    case 'unknown':
      throw new ImportSpecError(
        'unsupported',
        'Unsupported file format. Use Postman, cURL, or OpenAPI/Swagger.',
      )
  }
}

async function convertByHost(kind: 'curl' | 'postman', text: string): Promise<Converted> {
  if (text.length > longestSource) {
    const message = 'Choose a Postman collection or cURL command smaller than 2,000,000 characters.'
    throw new ImportSpecError('too_large', message)
  }
  if (!window.importApi?.convert) {
    const message = 'Converting cURL commands or Postman collections runs in the Korrindal desktop app.'
    throw new ImportSpecError('desktop', message)
  }
  const answer = await window.importApi.convert(kind, text)
  if (!answer.success || !answer.document) {
    throw new ImportSpecError('convert', answer.error || 'The source could not be converted.')
  }
  return answer
}

/** More than any document that people write by hand has; one that goes on for ever ends here. */
const mostFiles = 500

/** With the files beside it. */
async function writeWhole(request: WriteRequest): Promise<{ value: string; warnings: string[] }> {
  const files: Record<string, string> = {}
  for (;;) {
    const answer = await write({ ...request, files })
    if ('value' in answer) {
      const lost = Object.keys(files).filter((name) => !files[name])
      const { value, lostComments = [] } = answer
      const warnings = lostComments.length > 0 ? [textOfLostComments(lostComments)] : []
      if (lost.length > 0) warnings.push(`Files beside the document could not be read: ${lost.join(', ')}.`)
      return { value, warnings }
    }
    if ('error' in answer || Object.keys(files).length + answer.missing.length > mostFiles) {
      const reason = 'error' in answer && answer.error
      throw new ImportSpecError('validate', reason || 'The document could not be upgraded.')
    }
    const { origin } = new URL(request.address!)
    await Promise.all(
      answer.missing.map(async (name) => {
        const found = downloadImportFile(`${origin}/${name}`, AbortSignal.timeout(downloadTimeoutMs))
        files[name] = await found.then((file) => file.text()).catch(() => '')
      }),
    )
  }
}

/** Checking and upgrading megabytes would stop the page for seconds. */
async function write(request: WriteRequest): Promise<WriteAnswer> {
  const worker = new Worker(new URL('./write-openapi32.worker.ts', import.meta.url), {
    type: 'module',
    name: 'import',
  })
  const answer = await new Promise<WriteAnswer>((resolve) => {
    // To take the text over and to show it are tasks of their own.
    worker.onmessage = ({ data }: MessageEvent<WriteAnswer>) => setTimeout(resolve, 0, data)
    worker.onerror = ({ message }) => resolve({ error: message })
    worker.postMessage(request)
  })
  worker.terminate()
  return answer
}
