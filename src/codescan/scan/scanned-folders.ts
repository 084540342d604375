import { recordOf, textOf } from '../../base/record'
import { granted } from '../../bridge/answers'
import { textOfDocument } from '../../documents/read-document'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import { useDocumentStore } from '../../documents/use-document-store'
import { isBlank, type WorkspaceDocument } from '../../documents/workspace-document'
import type { OpenApiDocument } from '../../openapi/document'
import { codeScan } from '../code-scan-service'
import { folderBeside, folderFrom } from '../model/folder-paths'
import type { ScanSidecar } from '../model/records'
import { scanMark } from '../model/scan-marks'

/**
 * Which document came from which folder. A document says it itself, for everybody who has both; what lies where on this
 * machine stands here.
 */
const key = recordKey('', 'form', 'scanned folders')
const foldersHere = () => recordOf(documentRecords.get(key)) as Record<string, string>

export function rememberFolder(documentId: string, root: string): void {
  const { documents } = useDocumentStore.getState()
  const known = Object.entries(foldersHere()).filter(([id]) => documents.some((each) => each.id === id))
  documentRecords.keep(key, { ...Object.fromEntries(known), [documentId]: root })
}

const documentAt = (id: string) => useDocumentStore.getState().documents.find((each) => each.id === id)

/** The document with the way to its folder; the very folder while it is no file, where only this machine knows. */
export function withFolder(document: OpenApiDocument, documentId: string, root: string): OpenApiDocument {
  const path = documentAt(documentId)?.path
  return {
    ...document,
    [scanMark]: { ...recordOf(document[scanMark]), root: path ? folderFrom(path, root) : '.' },
  }
}

/** Where the code of a document lies; empty when nobody knows, or it has gone from there. */
export async function folderOf(documentId: string, document: OpenApiDocument): Promise<string> {
  await documentRecords.fill('')
  const named = textOf(recordOf(document[scanMark]).root)
  const beside = named && folderBeside(documentAt(documentId)?.path ?? '', named)
  return firstThere([foldersHere()[documentId], beside])
}

async function firstThere(folders: (string | undefined)[]): Promise<string> {
  const named = folders.flatMap((folder) => folder || [])
  return (named.length > 0 && granted(await codeScan().findFolder(named)).root) || ''
}

/** The document that came from a folder: the one on the screen, if there are several. */
export async function documentFrom(
  root: string,
  previous: ScanSidecar | null,
): Promise<WorkspaceDocument | undefined> {
  await documentRecords.fill('')
  const { documents, activeId } = useDocumentStore.getState()
  const sorted = documents
    .filter(({ value, loaded }) => loaded === false || !isBlank(value))
    .toSorted((one, other) => Number(other.id === activeId) - Number(one.id === activeId))
  const folders = foldersHere()
  const known = sorted.find(({ id }) => folders[id] === root || (!folders[id] && id === previous?.documentId))
  if (known) return known
  // A colleague has scanned it: the file says so.
  const around = folderBeside(root, '.')
  for (const document of sorted) {
    const { id, path } = document
    if (!path?.startsWith(around)) continue
    const named = folderNamed.exec(await textOfDocument(id).catch(() => ''))?.[1]
    if (named && folderBeside(path, named.trim()) === root) return document
  }
  // The folder has another name since then.
  for (const document of sorted) {
    const old = folders[document.id]
    if (!previous || !old || (await firstThere([old]))) continue
    if (isMadeOf(await textOfDocument(document.id).catch(() => ''), previous)) return document
  }
  return undefined
}

/** Each operation names the state of the code that it was compared with; people take some out. */
function isMadeOf(text: string, { routes }: ScanSidecar): boolean {
  const some = routes.slice(0, 50)
  return some.filter(({ fingerprint }) => text.includes(fingerprint)).length * 2 > some.length
}

const folderNamed = /\bx-korrindal-scan"?:\s*\{?\s*"?root"?: *["']?([^"'\n}]+)/
