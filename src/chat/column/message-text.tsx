/*
 * Renders a message as one paragraph in which each reference that mentionsIn finds becomes a
 * button that opens it through the chat's openRef. The plain text between the references stays as
 * it is. The actions follow as further buttons, which hand their id to doMessageAction.
 */
import { Fragment, memo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { mentionsIn } from '../../openapi/operation-ref'
import type { ChatMessage } from '../model/chat-session'
import { useChat } from './chat-context'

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
  // Where the last reference ended. With one from 4 to 13, characters 0 to 4 go out first, then
  // the button, and the remaining text starts at 13.
  let shown = 0
  for (const { ref, start, end } of mentionsIn(text)) {
    parts.push(
      text.slice(shown, start),
      <button
        key={start}
        type="button"
        title={t('aiChat.message.previewEndpoint')}
        onClick={() => openRef(ref)}
      >
        {ref}
      </button>,
    )
    shown = end
  }
  return (
    <p dir="auto">
      {parts}
      {text.slice(shown)}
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
