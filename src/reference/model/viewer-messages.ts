/** From the viewer's English texts to those that are shown. */
export type ViewerMessages = Readonly<Record<string, string | null | undefined>>

export type Translate = (english: string) => string

export const translatorOf =
  (messages: ViewerMessages): Translate =>
  (english) =>
    // A document's own word may be among them, "constructor" as well.
    (Object.hasOwn(messages, english) ? messages[english] : undefined) ?? english
