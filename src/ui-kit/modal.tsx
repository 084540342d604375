/*
 * Shows a dialog with header, body and footer in a portal at the end of the document's body, while
 * the caller decides whether it is open. `Modal` gets one focus object from `useFirstFocus` and
 * shares it: the dialog's root takes its two focus callbacks, and `Panel` attaches its `layer` ref
 * to the content and enters the layer. Wishes to close go out through `onClose`, and the dialog
 * closes only when the caller passes `open` as false.
 */
import { Dialog, useDialogContext } from '@ark-ui/react/dialog'
import { type ComponentProps, type ReactNode, useLayoutEffect } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { classNames } from './class-names'
import { IconButton } from './icon-button'
import { TriangleAlert, X } from './icons'
import { keepOwnEscape } from './own-escape'
import { type FirstFocus, useEnterLayer, useFirstFocus } from './use-first-focus'
import './modal.css'

export interface ModalProps {
  open: boolean
  /** Asked for by Escape, a click outside or the close button; the caller then sets `open`. */
  onClose: () => void
  /**
   * A plain string also becomes the heading's tooltip; other nodes can't be put into an attribute.
   */
  title: ReactNode
  description?: ReactNode
  headerActions?: ReactNode
  footer?: ReactNode
  /**
   * Without children there is no body element, so `scroll` and `bodyClassName` have no effect.
   */
  children?: ReactNode
  size?: 'sm' | 'md' | 'lg' | 'xl'
  /** False: the body doesn't scroll but lays its children out in a column. */
  scroll?: boolean
  /**
   * An "alertdialog" gets a warning icon and, unless told otherwise, stays open on a click
   * outside.
   */
  role?: 'dialog' | 'alertdialog'
  /**
   * True for a "dialog" and false for an "alertdialog" where it is left out.
   */
  closeOnInteractOutside?: boolean
  closeOnEscape?: boolean
  /**
   * Goes to `useFirstFocus`, whose answer the dialog gets instead of this function.
   */
  initialFocusEl?: () => HTMLElement | null
  finalFocusEl?: () => HTMLElement | null
  /**
   * The translated "common.close" where it is left out.
   */
  closeLabel?: string
  /**
   * Takes away only the button; Escape and clicks outside keep to their own settings.
   */
  hideClose?: boolean
  bodyClassName?: string
}

/**
 * The default of `closeOnInteractOutside` reads `role`, so `role` has to stand before it in the
 * list. Changes to open are ignored and only those to closed reach `onClose`. The portal lies
 * inside the dialog's root, so its parts still find their context although they stand elsewhere in
 * the document.
 */
export function Modal({
  open,
  onClose,
  title,
  description,
  headerActions,
  footer,
  children,
  size = 'md',
  scroll = true,
  role = 'dialog',
  closeOnInteractOutside = role === 'dialog',
  closeOnEscape = true,
  initialFocusEl,
  finalFocusEl,
  closeLabel,
  hideClose = false,
  bodyClassName,
}: ModalProps) {
  const { t } = useTranslation()
  const focus = useFirstFocus(open, initialFocusEl, finalFocusEl)
  return (
    <Dialog.Root
      open={open}
      onOpenChange={(details) => !details.open && onClose()}
      role={role}
      closeOnInteractOutside={closeOnInteractOutside}
      closeOnEscape={closeOnEscape}
      onEscapeKeyDown={keepOwnEscape}
      initialFocusEl={focus.initialFocusEl}
      finalFocusEl={focus.finalFocusEl}
      // The page itself never scrolls, and would be styled anew from top to bottom.
      preventScroll={false}
      lazyMount
      unmountOnExit
    >
      {createPortal(
        <>
          <Dialog.Backdrop className="kr-modal-backdrop" />
          <Dialog.Positioner className="kr-modal-positioner">
            <Panel
              focus={focus}
              className="kr-modal"
              data-size={size}
              data-role={role}
              data-closable={!hideClose}
            >
              <header className="kr-modal-header">
                {role === 'alertdialog' && <TriangleAlert className="kr-modal-alert" aria-hidden="true" />}
                <div className="kr-modal-heading">
                  <Dialog.Title
                    className="kr-modal-title"
                    title={typeof title === 'string' ? title : undefined}
                  >
                    {title}
                  </Dialog.Title>
                  {description && (
                    <Dialog.Description className="kr-modal-description">{description}</Dialog.Description>
                  )}
                </div>
                {headerActions}
              </header>
              {children && (
                <div className={classNames('kr-modal-body', bodyClassName)} data-scroll={scroll}>
                  {children}
                </div>
              )}
              {footer && <footer className="kr-modal-footer">{footer}</footer>}
              {/* Last, so that an opening dialog focuses its first field and not this. */}
              {!hideClose && (
                <Dialog.CloseTrigger asChild>
                  <IconButton
                    icon={<X />}
                    className="kr-modal-close"
                    label={closeLabel ?? t('common.close')}
                  />
                </Dialog.CloseTrigger>
              )}
            </Panel>
          </Dialog.Positioner>
        </>,
        document.body,
      )}
    </Dialog.Root>
  )
}

/**
 * A component of its own because `useDialogContext` works only below the dialog's root, which
 * `Modal` itself renders.
 */
function Panel({ focus, ...props }: ComponentProps<typeof Dialog.Content> & { focus: FirstFocus }) {
  useEnterLayer(useDialogContext().open, focus)
  // Runs as a layout effect because its cleanup then comes before React removes the elements,
  // while the ref still points to the panel.
  useLayoutEffect(() => {
    // The parent is the positioner, as long as `Panel` stands directly in it; with a wrapper
    // between them, the wrapper would be hidden instead.
    const display = (value: string) => focus.layer.current?.parentElement?.style.setProperty('display', value)
    // Undoes the "none" of an earlier cleanup on the same element, as when strict mode runs
    // effects twice.
    display('')
    // What takes the focus with it as it goes would all be styled once more.
    return () => display('none')
  }, [focus.layer])
  return <Dialog.Content {...props} ref={focus.layer} />
}
