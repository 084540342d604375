/*
 * Offers a button that opens a dialog with the theme picker and a hint about code; only whether it
 * is open is kept here, and the picker gets no value or callback from it.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../ui-kit/icon-button'
import { Settings2 } from '../../ui-kit/icons'
import { Modal } from '../../ui-kit/modal'
import { ThemePicker } from '../../ui-kit/theme/theme-picker'
import './document-settings.css'

/** How documentation looks, wherever it is shown. */
export function DocumentSettings() {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  // One text names both the button and the dialog, so they can't differ.
  const title = t('docs.viewerSettings.title')
  return (
    <>
      <IconButton icon={<Settings2 />} label={title} onClick={() => setIsOpen(true)} />
      <Modal
        open={isOpen}
        onClose={() => setIsOpen(false)}
        title={title}
        bodyClassName="kr-document-settings"
      >
        <h3>{t('settings.appearance')}</h3>
        <p>{t('docs.viewerSettings.themeHint')}</p>
        <ThemePicker hideTitle />
        <h3>{t('docs.viewerSettings.codeTitle')}</h3>
        <p>{t('docs.viewerSettings.codeHint')}</p>
      </Modal>
    </>
  )
}
