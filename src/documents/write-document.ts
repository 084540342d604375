import { errorText } from '../base/error-text'
import { textBlob } from '../base/text-blob'
import { asLongText } from '../bridge/long-text'
import { i18n } from '../locales/i18n'
import { downloadFile } from '../platform/files/download'
import type { DiskChange, WorkspaceDocument } from './workspace-document'
import { type WorkspaceHost, workspaceHost } from './workspace-host'

export type WriteOutcome =
  | { kind: 'saved'; file: { path: string; hash: string; name: string }; warning?: string }
  | { kind: 'downloaded' }
  | { kind: 'conflict'; change: DiskChange }
  | { kind: 'canceled' }
  | { kind: 'failed'; error: string }

/** Writes a document to its file, or to one that the user chooses; without a host it is downloaded. Never rejects. */
export async function writeDocument(document: WorkspaceDocument): Promise<WriteOutcome> {
  const host = workspaceHost()
  try {
    return await (host ? writeToDisk(host, document) : download(document))
  } catch (error) {
    return { kind: 'failed', error: errorText(error) }
  }
}

async function writeToDisk(
  host: WorkspaceHost,
  { id, value, path, hash, name }: WorkspaceDocument,
): Promise<WriteOutcome> {
  const text = await asLongText(value)
  const answer = await host.saveDocument({ id, value: text, hash, ...(!path && { name }) })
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

export async function download({
  name,
  value,
}: Pick<WorkspaceDocument, 'name' | 'value'>): Promise<WriteOutcome> {
  const fileName = /\.(ya?ml|json)$/i.test(name) ? name : `${name}.yaml`
  downloadFile(fileName, [await textBlob(value)], 'application/yaml')
  return { kind: 'downloaded' }
}
