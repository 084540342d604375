// A picture tells the server that it comes from who reads what, and its address can carry away whatever the writer of
// the text has seen. So one is loaded only when its reader asks for it.

/** Each picture's address, and where the page finds it. */
const shown = new Map<string, string>()
const listeners = new Set<() => void>()
let fetchPicture = async (address: string): Promise<string> => address

/** @param fetch answers an address that the page itself may load */
export function fetchPicturesBy(fetch: typeof fetchPicture): void {
  fetchPicture = fetch
}

export const askedPictures = (): number => shown.size

export function onPictureAsked(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export async function askForPicture(address: string): Promise<void> {
  // One that can't be had shows the words that stand for it.
  shown.set(address, await fetchPicture(address).catch(() => 'data:,'))
  for (const listener of listeners) listener()
}

const picture = /<img((?: [\w-]+="[^"]*")*)>/g
const asText = (attribute: string) => attribute.replaceAll('&amp;', '&')
const asElement = (attribute: string) => attribute.replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/**
 * Clean HTML with a button in place of each picture that nobody has asked for.
 *
 * @param label what it says, beside the words that stand for the picture
 */
export const onlyAskedPictures = (html: string, label: (host: string) => string): string =>
  html.replace(picture, (whole, attributes: string) => {
    const attribute = (name: string) => new RegExp(` ${name}="([^"]*)"`).exec(attributes)?.[1] ?? ''
    const source = attribute('src')
    const address = asText(source)
    if (!/^https?:/i.test(address)) return whole
    const found = shown.get(address)
    if (found) return whole.replace(` src="${source}"`, () => ` src="${found.replaceAll('&', '&amp;')}"`)
    const words = [attribute('alt'), label(new URL(address).host)].filter(Boolean).map(asElement).join(' · ')
    return `<button type="button" data-picture="${source}">${words}</button>`
  })
