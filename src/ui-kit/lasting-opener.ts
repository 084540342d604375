/** What had the focus before each layer opened: dialogs, popovers, menus and lists. */
export const openers = new WeakMap<Element, Element | null>()

/** What a layer offered is gone with it: then the focus belongs to where that layer came from. */
export function lastingOpener(opener: Element | null): HTMLElement | null {
  const layer = opener?.closest('[data-part="content"]')
  const isGone = layer && openers.has(layer) && !(layer.isConnected && layer.matches('[data-state="open"]'))
  return isGone ? lastingOpener(openers.get(layer)!) : (opener as HTMLElement | null)
}
