/** A file whose text goes out with a message. */
export interface Attachment {
  id: string
  name: string
  kind: 'image' | 'text'
  /** What the file says; of an image what can be read in it. */
  text: string
  isReading: boolean
  /** Of an image, to be released when the attachment goes. */
  previewUrl?: string
  width?: number
  height?: number
}

export const mostAttachments = 6
const longestText = 204_800
const textEndings =
  '.txt .md .markdown .json .yaml .yml .csv .log .ts .js .tsx .jsx .html .htm .xml .css .sh .py .go .java .sql'.split(
    ' ',
  )

/** For the file chooser. */
export const acceptedFiles = ['image/*', ...textEndings].join(',')

/** What a file is to a message that has `count` of them, or the key of the reason why it can't be attached. */
export function attachmentKind(
  { name, type, size }: Pick<File, 'name' | 'type' | 'size'>,
  count: number,
): Attachment['kind'] | { refusal: string } {
  if (count >= mostAttachments) return { refusal: 'aiChat.composer.tooMany' }
  if (type.startsWith('image/')) return 'image'
  const ending = /\.[^.]*$/.exec(name.toLowerCase())?.[0] ?? ''
  if (!textEndings.includes(ending)) return { refusal: 'aiChat.composer.unsupported' }
  return size > longestText ? { refusal: 'aiChat.composer.textTooLarge' } : 'text'
}

/** The message as the assistant gets it: what was typed, and then each file with its text. */
export function withAttachments(
  typed: string,
  attachments: readonly Pick<Attachment, 'kind' | 'name' | 'text' | 'width' | 'height'>[],
): string {
  const blocks = attachments.map(({ kind, name, width, height, text }) => {
    const size = width && height ? ` · ${width}x${height}` : ''
    const head = kind === 'image' ? `[Image: ${name}${size}]` : `[File: ${name}]`
    return text ? `${head}\n${text}` : head
  })
  return [typed.trim(), ...blocks].filter(Boolean).join('\n\n')
}
