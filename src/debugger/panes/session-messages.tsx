/*
 * Connects the shared message editor to a session store: groups and selection are read from it,
 * and edits go back through its setters. The other props pass through; being limited to `readOnly`
 * and `fixedType`, they cannot replace the store's values.
 */
import { useShallow } from 'zustand/react/shallow'
import { MessageBodies, type MessageBodiesProps } from '../../request/messages/message-bodies'
import { type DebugSessionStore, useDebugSessionStore } from '../session/debug-session-store'

interface SessionMessagesProps extends Pick<MessageBodiesProps, 'readOnly' | 'fixedType'> {
  store: DebugSessionStore
}

/** The messages of an open request. */
export function SessionMessages({ store, ...rest }: SessionMessagesProps) {
  const messages = useDebugSessionStore(
    store,
    useShallow((state) => ({
      messages: state.messageGroups,
      onChange: state.setMessageGroups,
      selected: state.selectedMessage,
      onSelect: state.setSelectedMessage,
    })),
  )
  return <MessageBodies {...messages} {...rest} />
}
