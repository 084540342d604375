import type { SentFile } from '../model/sent-files'

/** A file of a message that is still being written. */
export interface Attachment extends SentFile {
  id: string
  isReading: boolean
  /** Of an image, to be released when the attachment goes. */
  previewUrl?: string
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
