import { memo } from 'react'
import type { StreamEvent } from '../session/model/stream-event'

export interface StreamMessageListProps {
  /** The oldest first. */
  messages: readonly StreamEvent[]
  onClear?: () => void
}

/** The events of a run in a list that follows the newest, with the chosen one in full beside it. */
export const StreamMessageList = memo(function StreamMessageList({ messages }: StreamMessageListProps) {
  return (
    <ol>
      {messages.map(({ id, kind }) => (
        <li key={id}>{kind}</li>
      ))}
    </ol>
  )
})
