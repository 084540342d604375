/*
 * Sets up the drafts on the kept records and ties them to the page's farewells: a page that has
 * left hands over its changes without waiting, any other farewell awaits a flush, and a failed one
 * stops quitting.
 */
import { flushEdits } from '../base/held-edits'
import { granted } from '../bridge/answers'
import { onFarewell } from '../platform/last-writes'
import { writeReporter } from '../platform/persistence-error'
import { createDocumentDrafts } from './document-drafts'
import { keptRecords } from './records/kept-records'
import { workspaceHost } from './workspace-host'

export const documentDrafts = createDocumentDrafts({
  records: keptRecords,
  needsText: ({ path, dirty }) => !globalThis.window?.workspaceApi || !path || dirty,
  // The drafts ask for this only when the document has a hash; if it rejects, they cut and store
  // the text themselves.
  storeFile: async ({ id, hash }) => granted(await workspaceHost()!.storeText({ id, hash: hash! })).pieces,
  onWritten: writeReporter(),
})

onFarewell(async (farewell) => {
  flushEdits()
  if (farewell === 'left') return documentDrafts.leave()
  const isWritten = await documentDrafts.flush()
  if (farewell === 'quit' && !isWritten)
    throw new Error('Document drafts could not be saved. Free storage space and retry before closing.')
})
