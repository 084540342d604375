/** A file that goes out with a message. */
export interface SentFile {
  name: string
  kind: 'image' | 'text'
  /** What the file says; of an image what can be read in it. */
  text: string
  width?: number
  height?: number
}

/** What a message remembers of one: its text stands in the content, which earlier versions show as well. */
export type FileOfMessage = Omit<SentFile, 'text'> & { length: number }

/** The part of a message that holds what was typed and sent along. */
interface Sent {
  content: string
  files?: FileOfMessage[]
}

export function blockOf({ kind, name, width, height, text }: SentFile): string {
  const size = width && height ? ` · ${width}x${height}` : ''
  const head = kind === 'image' ? `[Image: ${name}${size}]` : `[File: ${name}]`
  return text ? `${head}\n${text}` : head
}

/** A message as the conversation shows it: what was typed, and then each file with its text. */
export function withFiles(typed: string, files: readonly SentFile[]): Sent {
  const content = [typed.trim(), ...files.map(blockOf)].filter(Boolean).join('\n\n')
  if (files.length === 0) return { content }
  return { content, files: files.map(({ text, ...file }) => ({ ...file, length: text.length })) }
}

/** Only what was typed are its user's words: others have written the files. */
export function partsOf({ content, files = [] }: Sent) {
  let typed = content
  const sent = files.toReversed().map(({ length, ...file }): SentFile => {
    const apart = { ...file, text: typed.slice(typed.length - length) }
    typed = typed.slice(0, typed.length - blockOf(apart).length).slice(0, -2)
    return apart
  })
  return { typed, files: sent.reverse() }
}
