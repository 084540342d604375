import { comboFromEvent, isBindable } from '../../platform/shortcuts/combo'
import { setShortcutRecording } from '../../platform/shortcuts/use-shortcut'

/** Why keys can't be bound: they would type a character, or no combination can hold them. */
export interface RefusedKeys {
  combo: string
  reason: 'character' | 'key'
}

/**
 * Takes every key press until one makes a combination that can be bound. Answers it, an empty text for "no keys",
 * or null when the user gave up; returns the function that ends the recording without an answer.
 */
export function recordShortcut(
  onDone: (combo: string | null) => void,
  onRefused: (keys: RefusedKeys) => void,
): () => void {
  function take(event: KeyboardEvent) {
    // It leads on from here, as everywhere.
    if (event.key === 'Tab' && !event.ctrlKey && !event.altKey && !event.metaKey) return onDone(null)
    event.preventDefault()
    event.stopPropagation()
    // The key that began the recording may still be held.
    if (event.repeat) return
    if (event.key === 'Escape') onDone(null)
    else if (event.key === 'Backspace' || event.key === 'Delete') onDone('')
    else {
      const combo = comboFromEvent(event)
      if (!combo) return
      const reason = refusal(event, combo)
      if (reason) onRefused({ combo, reason })
      else onDone(combo)
    }
  }
  const giveUp = () => onDone(null)
  setShortcutRecording(true)
  window.addEventListener('keydown', take, { capture: true })
  window.addEventListener('blur', giveUp)
  return () => {
    setShortcutRecording(false)
    window.removeEventListener('keydown', take, { capture: true })
    window.removeEventListener('blur', giveUp)
  }
}

function refusal(
  { key, ctrlKey, metaKey, altKey }: KeyboardEvent,
  combo: string,
): RefusedKeys['reason'] | undefined {
  // It could never be typed again.
  if (key.length === 1 && !ctrlKey && !metaKey && !altKey) return 'character'
  return isBindable(combo) ? undefined : 'key'
}
