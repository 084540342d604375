import { forgetPieces } from '../../base/joined-text'
import { forgetStates } from '../../base/text-change'
import { forgetHistory } from '../../editor/document-history'
import { forgetSpecs } from '../../openapi/parse-spec'
import { onDocumentGone } from '../on-document-gone'
import { useDocumentStore } from '../use-document-store'

// What was made of a long text is kept for whoever asks for it again. Of a document that has gone, nobody does.
onDocumentGone((documentId) => {
  forgetHistory(documentId)
  const { documents } = useDocumentStore.getState()
  const isGone = (text: string) => !documents.some(({ value }) => value === text)
  for (const forget of [forgetSpecs, forgetStates, forgetPieces]) forget(isGone)
})
