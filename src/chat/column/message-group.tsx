import { useCallback, useState } from 'react'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { isRunning } from '../conversation/conversation-state'
import { CardsDisabled, useChatState } from './chat-context'
import type { MessageGroup as Group } from './message-groups'
import { MessageRow, type MessageRowProps } from './message-row'

type MessageGroupProps = Pick<Group, 'role' | 'messages'> & Pick<MessageRowProps, 'onEdit' | 'onMore'>

/** What one side said without a break. */
export function MessageGroup({ role, messages, ...row }: MessageGroupProps) {
  const isBusy = useChatState((state) => state.history === 'reading' || isRunning(state))
  const [section, isNear] = useIsNear()
  // Hundreds of cards that nobody sees learn of it when somebody does.
  const [disabled, setDisabled] = useState(isBusy)
  if (isNear && disabled !== isBusy) setDisabled(isBusy)
  return (
    <section ref={section} data-role={role}>
      <CardsDisabled value={disabled}>
        {messages.map((message, index) => (
          <ChunkErrorBoundary key={message.id} scope="chat-message" shows={message}>
            <MessageRow
              message={message}
              isFirst={index === 0}
              isLast={index === messages.length - 1}
              {...row}
            />
          </ChunkErrorBoundary>
        ))}
      </CardsDisabled>
    </section>
  )
}

/** Whether the browser draws an element with `content-visibility: auto`. One that doesn't tell draws all of them. */
function useIsNear() {
  const [isNear, setNear] = useState(true)
  const ref = useCallback((element: HTMLElement | null) => {
    const follow = (event: Event) => setNear(!(event as ContentVisibilityAutoStateChangeEvent).skipped)
    element?.addEventListener('contentvisibilityautostatechange', follow)
    return () => element?.removeEventListener('contentvisibilityautostatechange', follow)
  }, [])
  return [ref, isNear] as const
}
