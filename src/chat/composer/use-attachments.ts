import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { newId } from '../../base/id'
import { textOfFile } from '../../request/model/answer-text'
import { type Attachment, attachmentKind, mostAttachments } from './attachment'
import type { Draft } from './draft'

const noticeMs = 3200

/** The files of a draft. What can't be attached is said for a moment. */
export function useAttachments(draft: Draft) {
  const { t } = useTranslation()
  const [notice, setNotice] = useState('')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const say = (text: string) => {
    setNotice(text)
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setNotice(''), noticeMs)
  }

  const replace = (id: string, next: (attachment: Attachment) => Attachment[]) =>
    draft.setState(({ attachments }) => ({
      attachments: attachments.flatMap((other) => (other.id === id ? next(other) : other)),
    }))
  const remove = (id: string) =>
    replace(id, ({ previewUrl }) => {
      if (previewUrl) URL.revokeObjectURL(previewUrl)
      return []
    })

  async function add(file: File, kind: Attachment['kind']) {
    // Its place is taken at once, and shows that the file is being read.
    const id = newId('att-')
    draft.setState(({ attachments }) => ({
      attachments: [...attachments, { id, name: file.name, kind, text: '', isReading: true }],
    }))
    const learn = (news: Partial<Attachment>) => replace(id, (attachment) => [{ ...attachment, ...news }])
    try {
      if (kind === 'text') {
        const text = await textOfFile(file)
        return learn({ text, isReading: false })
      }
      const { compressImage } = await import('./compress-image')
      const { image, width, height } = await compressImage(file)
      // Nobody would release the preview of one that was removed meanwhile.
      replace(id, (attachment) => [{ ...attachment, width, height, previewUrl: URL.createObjectURL(image) }])
      const { recognizeText } = await import('./recognize-text')
      const text = await recognizeText(image).catch((error) => {
        console.warn('[chat] no text was recognized:', error)
        return ''
      })
      learn({ text, isReading: false })
    } catch (error) {
      remove(id)
      say(
        kind === 'image'
          ? t('aiChat.composer.imageReadError')
          : errorText(error) || t('aiChat.composer.fileReadError'),
      )
    }
  }

  /** True when at least one of them is attached. */
  function addFiles(files: Iterable<File>): boolean {
    let isAnyAdded = false
    for (const file of files) {
      const kind = attachmentKind(file, draft.getState().attachments.length)
      if (typeof kind === 'string') {
        isAnyAdded = true
        void add(file, kind)
      } else say(t(kind.refusal, { max: mostAttachments }))
    }
    return isAnyAdded
  }
  return { notice, addFiles, remove }
}
