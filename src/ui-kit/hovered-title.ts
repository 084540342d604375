/** In milliseconds. The browser's own tooltip comes later. */
const rest = 350

/** What there is to say of a control: its title, and of a button without words its name. */
export function tipTextOf(control: HTMLElement): string {
  if (control.title || !control.ariaLabel || !control.matches('button')) return control.title
  // biome-ignore lint/performance/useDomNodeTextContent: words that are hidden say nothing
  const words = control.innerText ?? control.textContent
  return words.trim() ? '' : control.ariaLabel
}

function ownerOf(target: EventTarget | null): HTMLElement | undefined {
  for (let at = target instanceof Element ? target : null; at; at = at.parentElement)
    if (at instanceof HTMLElement && (at.hasAttribute('title') || tipTextOf(at))) return at
  return undefined
}

/**
 * Tells what there is to say of the control that the pointer rests on, and keeps the browser from showing its `title` in
 * a look of its own. The control has it back when the pointer leaves. Returns what ends it.
 */
export function watchHoveredTitle(tell: (owner: HTMLElement, text: string) => void, hide: () => void) {
  let owner: HTMLElement | undefined
  let taken: string | undefined
  let isQuiet = false
  let pressedAt = ''
  let timer = 0

  const take = () => {
    const text = owner && tipTextOf(owner)
    if (!owner || !text) return
    if (owner.title) {
      taken = text
      // Without one, the title of an element around it would be shown.
      owner.title = ''
    }
    if (!isQuiet) tell(owner, text)
  }
  // What it says may change under the pointer, as "Copy" does when it was pressed, or go.
  const changes = new MutationObserver(() => {
    if (owner?.title) return take()
    if (owner?.hasAttribute('title')) return
    taken = undefined
    hide()
  })
  const leave = () => {
    clearTimeout(timer)
    changes.disconnect()
    if (taken !== undefined && owner?.getAttribute('title') === '') owner.title = taken
    if (owner) hide()
    taken = undefined
    owner = undefined
  }
  const enter = ({ target, pointerType, clientX, clientY }: PointerEvent) => {
    const next = ownerOf(target)
    if (next === owner) return
    leave()
    if (!next || pointerType !== 'mouse') return
    owner = next
    // What came under the pointer by a click was not pointed at.
    isQuiet = pressedAt === `${clientX} ${clientY}`
    timer = window.setTimeout(() => {
      take()
      changes.observe(next, { attributeFilter: ['title'] })
    }, rest)
  }
  /** Whoever presses knows what it does. */
  const silence = (event: Event) => {
    if (event instanceof PointerEvent) pressedAt = `${event.clientX} ${event.clientY}`
    isQuiet = true
    hide()
  }

  document.addEventListener('pointerover', enter)
  document.documentElement.addEventListener('pointerleave', leave)
  for (const event of ['pointerdown', 'keydown', 'wheel'])
    document.addEventListener(event, silence, { capture: true, passive: true })
  return () => {
    leave()
    document.removeEventListener('pointerover', enter)
    document.documentElement.removeEventListener('pointerleave', leave)
    for (const event of ['pointerdown', 'keydown', 'wheel'])
      document.removeEventListener(event, silence, { capture: true })
  }
}
