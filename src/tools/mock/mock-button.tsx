/*
 * Starts a mock server for one document with no options set, then hands its address, url and base
 * path joined, to onStarted. While the start is on its way the button is disabled.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { Button } from '../../ui-kit/button'
import { Play } from '../../ui-kit/icons'
import { mockAddress } from './mock-environment'
import { startMockServer } from './start-mock-server'

interface MockButtonProps {
  documentId: string
  onStarted: (address: string) => void
}

/** For whoever has no server that answers: starts one that plays the document's. */
export function MockButton({ documentId, onStarted }: MockButtonProps) {
  const { t } = useTranslation()
  const [isStarting, setStarting] = useState(false)
  const start = async () => {
    setStarting(true)
    try {
      onStarted(mockAddress(await startMockServer(documentId, {})))
    } catch (error) {
      showErrorToast(t('mockServer.errStart'), errorText(error))
    }
    // Reached after a failure too, since the catch ends the error there; a failed start can so be
    // tried again.
    setStarting(false)
  }
  return (
    <Button
      variant="primary"
      size="xs"
      leadingIcon={<Play />}
      disabled={isStarting}
      onClick={() => void start()}
    >
      {t('responseError.startMock')}
    </Button>
  )
}
