import { errorText } from '../base/error-text'
import { textBlob } from '../base/text-blob'
import { changeBetween } from '../base/text-change'
import { asLongText, longText } from '../bridge/long-text'
import type { ChangeOnDisk } from '../bridge/services/workspace'
import { i18n } from '../locales/i18n'
import { downloadFile } from '../platform/files/download'
import { type Baseline, type DiskChange, fileTextOf, type WorkspaceDocument } from './workspace-document'
import { type WorkspaceHost, workspaceHost } from './workspace-host'

export type WriteOutcome =
  | { kind: 'saved'; file: { path: string; hash: string; name: string }; warning?: string }
  | { kind: 'downloaded' }
  | { kind: 'conflict'; change: DiskChange }
  | { kind: 'canceled' }
  | { kind: 'failed'; error: string }

/**
 * Writes a document to its file, or to one that the user chooses; without a host it is downloaded. Never rejects.
 *
 * @param onDisk the state that the edits began with, as far as it is known
 */
export async function writeDocument(document: WorkspaceDocument, onDisk?: Baseline): Promise<WriteOutcome> {
  const host = workspaceHost()
  try {
    return await (host ? writeToDisk(host, document, onDisk) : download(document))
  } catch (error) {
    return { kind: 'failed', error: errorText(error) }
  }
}

async function writeToDisk(
  host: WorkspaceHost,
  document: WorkspaceDocument,
  onDisk?: Baseline,
): Promise<WriteOutcome> {
  const { id, path, hash, name } = document
  // A file that is there keeps its mark by itself.
  const value = path ? document.value : fileTextOf(document)
  const save = (text: string | Blob | ChangeOnDisk) =>
    host.saveDocument({ id, value: text, hash, ...(!path && { name }) })
  const change = hash !== null && onDisk?.hash === hash ? smallChange(onDisk.value, value) : undefined
  let answer = await save(change ?? (await asLongText(value)))
  if (change && !answer.success && answer.code === 'text_needed') answer = await save(await asLongText(value))
  if (!answer.success) {
    const isTaken = answer.code === 'document_already_open'
    return { kind: 'failed', error: isTaken ? i18n.t('workspace.saveTargetOpen') : answer.error }
  }
  if (answer.conflict) return { kind: 'conflict', change: answer.conflict }
  if (answer.canceled) return { kind: 'canceled' }
  const file = answer.document
  if (!file?.path || typeof file.hash !== 'string') {
    throw new Error('Save did not return a valid document. Your edits have been retained.')
  }
  return { kind: 'saved', file, ...(answer.warning && { warning: answer.warning }) }
}

/** A few lines of a long text: its way to the host may be slow, and the rest lies there already. */
function smallChange(before: string, after: string): ChangeOnDisk | undefined {
  if (after.length < longText) return undefined
  const change = changeBetween(before, after)
  return change.inserted.length < longText ? { ...change, length: after.length } : undefined
}

export async function download(
  document: Pick<WorkspaceDocument, 'name' | 'value' | 'hasMark'>,
): Promise<WriteOutcome> {
  const { name } = document
  const fileName = /\.(ya?ml|json)$/i.test(name) ? name : `${name}.yaml`
  downloadFile(fileName, [await textBlob(fileTextOf(document))], 'application/yaml')
  return { kind: 'downloaded' }
}
