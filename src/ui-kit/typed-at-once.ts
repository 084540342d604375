/** Chromium alone tells it. */
const isMoreComing = () =>
  (navigator as { scheduling?: { isInputPending(): boolean } }).scheduling?.isInputPending() ?? false

interface Typing {
  /** Whether a letter is nothing but text, also together with those before it. */
  canWait(letter: string, event: Event): boolean
  type(text: string): void
}

/** The field whose letters wait. */
let waiting: { hearKey(event: KeyboardEvent): void; release(): void } | undefined
let isListening = false

/** Ahead of everybody: whoever hears of a key or a click finds the text as it was typed. */
function listen() {
  if (isListening) return
  isListening = true
  window.addEventListener('keydown', (event) => waiting?.hearKey(event), true)
  for (const name of ['pointerdown', 'focusout', 'compositionstart'])
    window.addEventListener(name, () => waiting?.release(), true)
}

/**
 * A program that types for its user sends thousands of keys at once. The letters that wait are typed together: each by
 * itself would cost a change, a look at the cursor and a turn of all who listen, and nothing be shown before the last.
 */
export function typeTogether(node: HTMLElement, { canWait, type }: Typing): void {
  listen()
  let held = ''
  const release = () => {
    const text = held
    held = ''
    if (!text) return
    waiting = undefined
    type(text)
  }
  const hearKey = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey } = event
    const isLetter = key.length === 1 && !ctrlKey && !metaKey && !altKey
    if (key !== 'Shift' && !(isLetter && canWait(key, event))) release()
  }
  node.addEventListener(
    'beforeinput',
    (event) => {
      const { inputType, data, isComposing } = event
      if (inputType !== 'insertText' || isComposing || !data) return release()
      if (!held && !(isMoreComing() && canWait(data, event))) return
      event.preventDefault()
      if (!held) {
        waiting = { hearKey, release }
        // Input comes before timers: this one waits until there is none.
        setTimeout(release)
      }
      held += data
    },
    true,
  )
}

/** In all plain fields of the page. Editors, which answer some letters, see to it themselves. */
export function typeTogetherInFields(): void {
  let field: HTMLInputElement | HTMLTextAreaElement
  typeTogether(document.documentElement, {
    canWait(_, { target }) {
      const isField =
        target instanceof HTMLTextAreaElement ||
        (target instanceof HTMLInputElement && target.type === 'text')
      if (!isField || target.closest('.monaco-component, .xterm')) return false
      field = target
      return true
    },
    type(text) {
      // As typed: the browser's undo knows it.
      if (document.activeElement === field && document.execCommand('insertText', false, text)) return
      field.setRangeText(text, field.selectionStart!, field.selectionEnd!, 'end')
      field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: text }))
    },
  })
}
