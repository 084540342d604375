/*
 * Draws each notification that `appToaster` shows as a card with an icon, a title and a close
 * button, plus a description and an action button where the toast has them. Only the type `error`
 * has an icon of its own; other types share the info icon. Titles and descriptions that are plain
 * strings pass through `said` on their way to the screen, while other nodes are shown as they are.
 */
import { Toast, Toaster } from '@ark-ui/react/toast'
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { said } from '../locales/said'
import { appToaster } from './app-toaster'
import { Button } from './button'
import { IconButton } from './icon-button'
import { CircleX, Info, X } from './icons'
import './error-toaster.css'

/** A notification may hold more than text. */
const sayIfText = (content: ReactNode) => (typeof content === 'string' ? said(content) : content)

/** Shows the notifications of `appToaster`; the root renders it once. */
export function ErrorToaster() {
  const { t } = useTranslation()
  // The layer hangs directly under the body, out of reach of clipping and stacking in the tree
  // around it, yet keeps that tree's React context.
  return createPortal(
    <div className="kr-toast-layer">
      <Toaster toaster={appToaster} aria-label={t('baseUi.notifications')}>
        {(toast) => (
          <Toast.Root className="kr-toast">
            {toast.type === 'error' ? (
              <CircleX className="kr-toast-icon" aria-hidden="true" />
            ) : (
              <Info className="kr-toast-icon" aria-hidden="true" />
            )}
            <div className="kr-toast-text">
              <Toast.Title className="kr-toast-title">{sayIfText(toast.title)}</Toast.Title>
              {toast.description && (
                <Toast.Description className="kr-toast-description">
                  {sayIfText(toast.description)}
                </Toast.Description>
              )}
            </div>
            {toast.action && (
              <Toast.ActionTrigger asChild>
                <Button size="xs">{toast.action.label}</Button>
              </Toast.ActionTrigger>
            )}
            <Toast.CloseTrigger asChild>
              <IconButton icon={<X />} label={t('common.close')} />
            </Toast.CloseTrigger>
          </Toast.Root>
        )}
      </Toaster>
    </div>,
    document.body,
  )
}
