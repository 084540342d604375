import { Fragment, memo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { isKnownMethodName, methodMentionPattern } from '../../openapi/method'
import type { ChatMessage } from '../model/chat-session'
import { useChat } from './chat-context'

const mentions = methodMentionPattern()

interface MessageTextProps {
  text: string
  /** Stand behind the text. */
  actions?: ChatMessage['actions']
}

/** The text of a message. The operations that it names can be opened. */
export const MessageText = memo(function MessageText({ text, actions = [] }: MessageTextProps) {
  const { t } = useTranslation()
  const { openRef, doMessageAction } = useChat()
  const parts: ReactNode[] = []
  let end = 0
  for (const { 0: found, 1: method = '', 2: path, index } of text.matchAll(mentions)) {
    if (!isKnownMethodName(method)) continue
    const ref = `${method.toUpperCase()} ${path}`
    parts.push(
      text.slice(end, index),
      <button
        key={index}
        type="button"
        title={t('aiChat.message.previewEndpoint')}
        onClick={() => openRef(ref)}
      >
        {ref}
      </button>,
    )
    end = index + found.length
  }
  return (
    <p dir="auto">
      {parts}
      {text.slice(end)}
      {actions.map(({ id, label }) => (
        <Fragment key={id}>
          {' '}
          <button type="button" onClick={() => doMessageAction(id)}>
            {label}
          </button>
        </Fragment>
      ))}
    </p>
  )
})
