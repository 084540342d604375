import { useEffect, useState } from 'react'
import { errorText } from '../../base/error-text'
import { useDocumentStore } from '../use-document-store'
import { documentRecords } from './document-records'

/** True once what belongs to a document is in memory: nobody may take it for one that has nothing. */
export function useFilledRecords(documentId: string): boolean {
  const [tried, setTried] = useState<string>()
  useEffect(() => {
    let isOvertaken = false
    documentRecords
      .fill(documentId)
      .catch((error) => useDocumentStore.setState({ error: errorText(error), errorCode: null }))
      .finally(() => !isOvertaken && setTried(documentId))
    return () => {
      isOvertaken = true
    }
  }, [documentId])
  return tried === documentId || documentRecords.isFilled(documentId)
}
