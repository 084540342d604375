/** From the viewer's English texts to those that are shown. */
export type ViewerMessages = Readonly<Record<string, string | null | undefined>>

export type Translate = (english: string) => string

export const translatorOf =
  (messages: ViewerMessages): Translate =>
  (english) =>
    messages[english] ?? english
