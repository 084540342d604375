import { type RefObject, useEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { flushEdits } from '../base/held-edits'
import { Button, type ButtonProps } from '../ui-kit/button'
import { runAction, useShortcut } from './shortcuts/use-shortcut'

/**
 * For the button without which nothing counts that is typed in its dialog, or in a small form beside other things. The
 * keys that save press it first, and mean the document once that is done.
 */
export function useHandInButton(): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null)
  const pressed = useRef<{ event: KeyboardEvent; place: Element }>(undefined)
  useShortcut('file.save', (event) => {
    const place = button.current?.closest('form, [role="dialog"]')
    if (!place?.contains(document.activeElement)) return false
    flushSync(flushEdits)
    if (button.current!.disabled) return false
    flushSync(() => button.current!.click())
    if (place.matches('form')) return false
    pressed.current = { event, place }
    // It was refused, and whoever goes on in the dialog may give it up.
    for (const next of ['click', 'keydown']) {
      place.addEventListener(next, () => (pressed.current = undefined), { once: true })
    }
    return true
  })
  useEffect(
    () => () => {
      const { event, place } = pressed.current ?? {}
      // A dialog that goes on has more to hand in: the document lacks that still.
      if (event) setTimeout(() => !place!.isConnected && runAction('file.save', event))
    },
    [],
  )
  return button
}

export const HandInButton = (props: Omit<ButtonProps, 'ref'>) => <Button {...props} ref={useHandInButton()} />
