// A picture tells the server that it comes from who reads what, and its address can carry away whatever the writer of
// the text has seen. So one is loaded only when its reader asks for it.

const asked = new Set<string>()
const listeners = new Set<() => void>()

export const askedPictures = (): number => asked.size

export function onPictureAsked(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function askForPicture(address: string): void {
  asked.add(address)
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
    if (asked.has(address) || !/^https?:/i.test(address)) return whole
    const words = [attribute('alt'), label(new URL(address).host)].filter(Boolean).map(asElement).join(' · ')
    return `<button type="button" data-picture="${source}">${words}</button>`
  })
