import type { Steps } from '../../base/steps'
import type { OpenApiDocument } from '../../openapi/document'
import { readCurrent } from '../../openapi/reading/current-terms'
import { outerReferences, type ReferredFiles, withReferredFiles } from '../../openapi/reading/referred-files'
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
  const answer = host
    ? answered(host.readBeside(documentId, [...wanted])).then(({ references = {}, files = {} }) => ({
        references,
        files,
      }))
    : Promise.resolve({ references: {}, files: {} })
  readings = [...readings, { documentId, references, answer }].slice(-mostReadings)
  return answer
}

/** Somebody may have edited them elsewhere. False when there are none. */
export function forgetFilesBeside(): boolean {
  const hadSome = readings.length > 0
  readings = []
  return hadSome
}

/** What the document on the screen has found last. */
let found: { documentId: string; answer: Promise<ReferredFiles>; files?: ReferredFiles } | undefined

/**
 * The document as all who only read it want it: with the files beside it that it refers to, as far as they are known, and
 * in the terms of today. Undefined until the files were read for the first time.
 *
 * @param onRead there is more to see now
 */
export function* readWhole(
  documentId: string,
  document: OpenApiDocument,
  onRead: () => void,
): Steps<OpenApiDocument | undefined> {
  const references = yield* outerReferences(document)
  if (references.length === 0) return yield* readCurrent(document)
  const answer = readFilesBeside(documentId, references)
  if (found?.answer !== answer) {
    const reading = { documentId, answer, files: found?.documentId === documentId ? found.files : undefined }
    found = reading
    void answer.then((files) => {
      const isSame = reading.files && sameValue(files, reading.files)
      reading.files = files
      if (found === reading && !isSame) onRead()
    })
  }
  return found.files && (yield* readCurrent(withReferredFiles(document, found.files)))
}
