import { vi } from 'vitest'

/** Writes what waits to be written, and answers what a new page of the same browser finds. */
export async function newPage(...documentIds: string[]) {
  const { documentRecords } = await import('../records/document-records')
  await documentRecords.written()
  vi.resetModules()
  const next = await import('../records/document-records')
  for (const id of documentIds) await next.documentRecords.fill(id)
  return next.documentRecords
}
