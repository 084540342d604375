/** What had the focus before each layer opened: dialogs, popovers, menus and lists. */
const openers = new WeakMap<Element, Element | null>()

export function noteOpener(layer: Element, opener: Element | null): void {
  // What opens again while it still closes may have the focus itself: it was opened from where it was before.
  if (!layer.contains(opener)) openers.set(layer, opener)
}

/** What a layer offered is gone with it: then the focus belongs to where that layer came from. */
export function lastingOpener(opener: Element | null): HTMLElement | null {
  const layer = opener?.closest('[data-part="content"]')
  const isGone = layer && openers.has(layer) && !(layer.isConnected && layer.matches('[data-state="open"]'))
  return isGone ? lastingOpener(openers.get(layer)!) : (opener as HTMLElement | null)
}
