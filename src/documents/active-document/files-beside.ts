import { inSteps, type Steps } from '../../base/steps'
import type { OpenApiDocument } from '../../openapi/document'
import { outerReferences, type ReferredFiles } from '../../openapi/reading/other-files'
import { readWhole } from '../../openapi/reading/whole-document'
import { sameValue } from '../../openapi/text/same-value'
import { answered, workspaceHost } from '../workspace-host'

interface Reading {
  documentId: string
  references: string
  answer: Promise<ReferredFiles>
}

/** The latest come last. Somebody types a reference in pieces, and each is one of its own. */
let readings: Reading[] = []
const mostReadings = 8

/** The files beside a document that these references lead to, as they were when it was last looked at. */
export function readFilesBeside(documentId: string, wanted: readonly string[]): Promise<ReferredFiles> {
  const references = JSON.stringify(wanted)
  const known = readings.find((each) => each.documentId === documentId && each.references === references)
  if (known) return known.answer
  const host = workspaceHost()
  const answer: Reading['answer'] = host
    ? answered(host.readBeside(documentId, [...wanted])).then(({ success, references = {}, files = {} }) => {
        // They are not gone: the next who asks tries again.
        if (!success) readings = readings.filter((reading) => reading.answer !== answer)
        return { references, files }
      })
    : Promise.resolve({ references: {}, files: {} })
  readings = [...readings, { documentId, references, answer }].slice(-mostReadings)
  return answer
}

/** Somebody may have edited them elsewhere. False when there are none. */
export function forgetFilesBeside(documentId?: string): boolean {
  const kept = readings.filter((reading) => documentId !== undefined && reading.documentId !== documentId)
  const hadSome = kept.length < readings.length
  readings = kept
  return hadSome
}

/** Calls with the id of a document when a file beside it has another text; what it says has to be asked anew then. */
export const onFilesBesideChanged = (listener: (documentId: string) => void): (() => void) | undefined =>
  workspaceHost()?.onBesideChanged(({ id }) => {
    forgetFilesBeside(id)
    listener(id)
  })

/** What the document on the screen has found last. */
let found: { documentId: string; answer: Promise<ReferredFiles>; files?: ReferredFiles } | undefined

/**
 * What the document on the screen says, as far as the files beside it are known; undefined until they were read for the
 * first time.
 *
 * @param onRead there is more to see now
 */
export function* readShown(
  documentId: string,
  document: OpenApiDocument,
  onRead: () => void,
): Steps<OpenApiDocument | undefined> {
  const references = yield* outerReferences(document)
  if (references.length === 0) return yield* readWhole(document)
  const answer = readFilesBeside(documentId, references)
  if (found?.answer !== answer) {
    const reading = { documentId, answer, files: found?.documentId === documentId ? found.files : undefined }
    found = reading
    void answer.then((files) => {
      const isSame = reading.files && sameValue(files, reading.files)
      if (!isSame) reading.files = files
      if (found === reading && !isSame) onRead()
    })
  }
  return found.files && (yield* readWhole(document, found.files))
}

/** The files beside any open document that it refers to; nothing where it needs none. */
export async function filesOf(
  documentId: string,
  document: OpenApiDocument,
): Promise<ReferredFiles | undefined> {
  const references = await inSteps(outerReferences(document))
  return references.length > 0 ? readFilesBeside(documentId, references) : undefined
}

export const readWithFiles = async (
  documentId: string,
  document: OpenApiDocument,
): Promise<OpenApiDocument> => inSteps(readWhole(document, await filesOf(documentId, document)))
