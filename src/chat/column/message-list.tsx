/*
 * Shows the conversation as groups of messages in a scrolling section and decides when to jump to
 * its end. Messages come from the store, are turned into the shown ones and then into groups,
 * which draw the rows. The rows call back up for editing and for the menu, of which there is one
 * for the whole list. Cards ask through a context to have the next message followed.
 */
import {
  type ReactNode,
  useCallback,
  useDeferredValue,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { ContextMenu } from '../../ui-kit/context-menu'
import { IconButton } from '../../ui-kit/icon-button'
import { ArrowDown, Trash2 } from '../../ui-kit/icons'
import { useSteadyCallbacks } from '../../ui-kit/use-steady-callbacks'
import { editMessage } from '../composer/draft'
import { FollowNext, useChat, useChatState } from './chat-context'
import { MessageGroup } from './message-group'
import { groupMessages } from './message-groups'
import { Dots, type MessageRowProps } from './message-row'
import { NewReply } from './new-reply'
import { shownMessages } from './shown-messages'
import { useStickToEnd } from './use-stick-to-end'

/** Of a long conversation these are there at once; the older ones follow while the newest are read. */
const firstGroups = 12

interface MessageListProps {
  /** Stands before the first message. */
  intro?: ReactNode
  /** Brings the newest message into view. */
  toEndRef: React.Ref<() => void>
}

export function MessageList({ intro, toEndRef }: MessageListProps) {
  const { t } = useTranslation()
  const { deleteMessage, draft, store } = useChat()
  const messages = useChatState((state) => state.messages)
  // Test runs of a scenario don't count as waiting for a reply.
  const waitingSince = useChatState(({ running }) => running.find(({ kind }) => kind !== 'scenario')?.since)
  const isReading = useChatState((state) => state.history === 'reading')
  const groups = useMemo(
    () => groupMessages(shownMessages(messages, t, waitingSince)),
    [messages, t, waitingSince],
  )
  // Starts at 0 and catches up in a later render of low priority. With 50 groups, the first render
  // sees 50 - 0 > 12 and draws the last 12; the next sees 50 - 50 and draws all.
  const drawn = useDeferredValue(groups.length, 0)
  // A single new group makes a difference of 1, so the older ones don't vanish when somebody
  // writes.
  const isSudden = groups.length - drawn > firstGroups
  const { list, onScroll, isAway, toEnd } = useStickToEnd(messages.length > 1)
  // Lets the parent scroll to the end, for example after sending.
  useImperativeHandle(toEndRef, () => toEnd, [toEnd])
  // Whoever runs a plan from above wants to watch it, and it shows at the end.
  const isTesting = useChatState(({ running }) => running.some(({ kind }) => kind === 'scenario'))
  useEffect(() => {
    if (isTesting) toEnd()
  }, [isTesting, toEnd])
  // A ref and not state, because asking to follow must not draw anything by itself.
  const follows = useRef(false)
  const followNext = useCallback(() => {
    follows.current = true
  }, [])
  useEffect(() => {
    // Applies to one change in the number of messages and is then reset, so that later ones don't
    // pull the reader down again.
    if (follows.current) toEnd()
    follows.current = false
  }, [messages.length, toEnd])

  const [menu, setMenu] = useState<{ id: string; x: number; y: number }>()
  // The rows are memoized; new functions in each render would draw all of them again.
  const row = useSteadyCallbacks<Pick<MessageRowProps, 'onEdit' | 'onMore'>>({
    onEdit(message) {
      editMessage(draft, message)
      // The quote in the store belongs to what was being written before, not to the message that
      // is now edited.
      store.setState({ quote: null })
    },
    onMore(message, button) {
      // The menu opens at the lower right corner of the button, in coordinates of the viewport.
      const { right, bottom } = button.getBoundingClientRect()
      setMenu({ id: message.id, x: right, y: bottom })
    },
  })
  return (
    <div className="kr-chat-scroll">
      <section
        className="kr-chat-messages"
        aria-label={t('request.message.list')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: whoever has no pointer scrolls with the keys
        tabIndex={0}
        onScroll={onScroll}
      >
        <div ref={list} aria-busy={isReading}>
          {intro}
          {isReading && (
            <p className="kr-chat-remark">
              <Dots />
              {t('shell.footer.loading')}
            </p>
          )}
          <FollowNext value={followNext}>
            {(isSudden ? groups.slice(-firstGroups) : groups).map(({ key, ...group }) => (
              <MessageGroup key={key} {...group} {...row} />
            ))}
          </FollowNext>
        </div>
      </section>
      {isAway && (
        <IconButton
          className="kr-chat-to-end"
          variant="secondary"
          icon={<ArrowDown />}
          label={t('aiChat.message.toNewest')}
          onClick={toEnd}
        />
      )}
      <NewReply />
      {menu && (
        <ContextMenu
          open
          onOpenChange={(open) => !open && setMenu(undefined)}
          x={menu.x}
          y={menu.y}
          ariaLabel={t('aiChat.message.moreTitle')}
          items={[
            {
              label: t('aiChat.message.delete'),
              icon: <Trash2 />,
              danger: true,
              // With a question goes all that was said since.
              confirm: messages.some(
                ({ id, role }, at) => id === menu.id && role === 'user' && messages[at + 1],
              ),
              confirmLabel: t('aiChat.message.deleteWithRest'),
              // Of a question, an answer and a second question, only the first needs confirming:
              // it is from the user and something follows it.
              onSelect: () => deleteMessage(menu.id),
            },
          ]}
        />
      )}
    </div>
  )
}
