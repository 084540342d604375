/*
 * Tells the user that another page is at work, and offers a button that takes over its place.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui-kit/button'
import { EmptyState } from '../ui-kit/empty-state'
import { AppWindow } from '../ui-kit/icons'
import { becomeOnlyPage } from './only-page'

export function OtherPageNotice() {
  const { t } = useTranslation()
  const [isWaiting, setWaiting] = useState(false)
  return (
    <EmptyState
      icon={<AppWindow />}
      title={t('shell.otherPage.title')}
      description={t('shell.otherPage.text')}
      action={
        <Button
          variant="primary"
          autoFocus
          loading={isWaiting}
          onClick={() => {
            // Stays set, since taking over ends with a reload of the page. Until then the button
            // shows that the other page may still be writing.
            setWaiting(true)
            void becomeOnlyPage()
          }}
        >
          {t('shell.otherPage.useHere')}
        </Button>
      }
    />
  )
}
