/** In milliseconds. The browser's own tooltip comes later. */
const rest = 350

/**
 * Tells the `title` that the pointer rests on, and keeps the browser from showing it in a look of its own. The element
 * has it back when the pointer leaves. Returns what ends it.
 */
export function watchHoveredTitle(tell: (owner: HTMLElement, text: string) => void, hide: () => void) {
  let owner: HTMLElement | undefined
  let text: string | undefined
  let isQuiet = false
  let timer = 0

  const take = () => {
    if (!owner?.title) return
    text = owner.title
    // Without one, the title of an element around it would be shown.
    owner.title = ''
    if (!isQuiet) tell(owner, text)
  }
  // What it says may change under the pointer, as "Copy" does when it was pressed, or go.
  const changes = new MutationObserver(() => {
    if (text === undefined || owner?.title) return take()
    if (owner?.hasAttribute('title')) return
    text = undefined
    hide()
  })
  const leave = () => {
    clearTimeout(timer)
    changes.disconnect()
    if (text !== undefined && owner?.getAttribute('title') === '') owner.title = text
    if (text !== undefined) hide()
    text = undefined
    owner = undefined
  }
  const enter = ({ target, pointerType }: PointerEvent) => {
    const next = target instanceof Element ? target.closest<HTMLElement>('[title]') : null
    if (next === owner || (next === null && owner === undefined)) return
    leave()
    if (!next || pointerType !== 'mouse') return
    owner = next
    isQuiet = false
    timer = window.setTimeout(() => {
      take()
      changes.observe(next, { attributeFilter: ['title'] })
    }, rest)
  }
  /** Whoever presses knows what it does. */
  const silence = () => {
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
