/*
 * Shows the way to connect a model for as long as isConnecting is set in the shared store, and
 * clears that flag on closing, which is also what lets a waiting modelConnected answer.
 */
import { useTranslation } from 'react-i18next'
import { DesktopRequiredNotice } from '../platform/desktop-required-notice'
import { Modal } from '../ui-kit/modal'
import { useAiBackend } from './ai-backend'
import { ConnectModelForm } from './connect-model-form'

/** Where the user's own model is connected, wherever the user calls for it. */
export function ConnectModelDialog() {
  const { t } = useTranslation()
  const isOpen = useAiBackend((state) => state.isConnecting)
  const close = () => useAiBackend.setState({ isConnecting: false })
  return (
    <Modal open={isOpen} onClose={close} title={t('aiModel.title')} size="sm">
      {window.aiModelApi ? <ConnectModelForm onDone={close} /> : <DesktopRequiredNotice feature="aiModel" />}
    </Modal>
  )
}
