import type { DebugDraft } from '../../request/model/debug-draft'
import { hasScripts } from '../../request/model/has-scripts'
import { documentRecords } from '../records/document-records'
import type { NamedRequest } from './named-requests'

const isScripted = ({ request }: Pick<DebugDraft, 'request'>): boolean =>
  request?.scripts !== undefined && hasScripts(request.scripts)

/** Whether saved requests of a document have scripts. Those stay beside its file, which holds none. */
export const hasScriptsBeside = (documentId: string): boolean =>
  Array.from(documentRecords.all(documentId, 'request').values()).some((each) =>
    isScripted(each as DebugDraft),
  ) ||
  Array.from(documentRecords.all(documentId, 'named').values()).some((each) =>
    (each as NamedRequest[]).some(isScripted),
  )
