/*
 * Compares a text before and after a change came in from its file. The shared store decides what
 * is seen: an arrival in it opens the modal, and closing sets it back to `undefined`.
 */
import { useTranslation } from 'react-i18next'
import { Modal } from '../../ui-kit/modal'
import { showArrival, useShownArrival } from './arrivals'
import { ComparedTexts } from './compared-texts'

/** What came into an edited text from its file. */
export function ArrivalDialog() {
  const { t } = useTranslation()
  const shown = useShownArrival((state) => state.shown)
  return (
    <Modal
      open={shown !== undefined}
      onClose={() => showArrival(undefined)}
      title={t('dialogs.arrival.title', { name: shown?.name })}
      description={t('dialogs.arrival.text')}
      size="xl"
      scroll={false}
    >
      {shown && <ComparedTexts original={shown.before} modified={shown.after} />}
    </Modal>
  )
}
