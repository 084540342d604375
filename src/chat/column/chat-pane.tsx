/*
 * Puts a conversation together: header, messages, progress and composer, all of which reach the
 * same chat through the context. The chat's store holds the shared state, and this component reads
 * from it only what the header and the task anchor need. Two refs join the children: sending in
 * the composer scrolls the message list to its end, and pictures dropped anywhere on the section
 * are handed to the composer.
 */
import { type DragEvent, type ReactNode, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { ConfirmActionDialog } from '../../ui-kit/confirm-action-dialog'
import { IconButton } from '../../ui-kit/icon-button'
import { MessageSquareDashed } from '../../ui-kit/icons'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { Composer } from '../composer/composer'
import { hasBegun, isRunning } from '../conversation/conversation-state'
import { type Chat, ChatContext } from './chat-context'
import './chat-pane.css'
import { MessageList } from './message-list'
import { ProgressLine } from './progress-line'
import { TaskAnchor } from './task-anchor'

export interface ChatPaneProps {
  chat: Chat
  /** Begins the header: the sidebar's button and the title. */
  headerLeading: ReactNode
  /** Stands before the first message. */
  intro?: ReactNode
  /** Takes the place of the conversation for a while. */
  cover?: ReactNode
}

/** A conversation with the assistant. */
export function ChatPane({ chat, headerLeading, intro, cover }: ChatPaneProps) {
  const { t } = useTranslation()
  const task = useStore(chat.store, (state) => state.workingTask)
  const isReading = useStore(chat.store, (state) => state.history === 'reading')
  // Only a running request blocks starting over, along with a history that is still being read;
  // other kinds of work leave the button enabled.
  const isAsking = useStore(chat.store, (state) => isRunning(state, 'request'))
  // Set only once the conversation has begun. Before that there is nothing to lose, and the click
  // starts over without asking.
  const [isClearing, setClearing] = useState(false)
  const toEnd = useRef<() => void>(null)
  // The composer gets this ref to fill in. Until it has done so, a drop is left alone and nothing
  // is attached.
  const attach = useRef<(files: Iterable<File>) => boolean>(null)
  /** Other files are imported. */
  const takePictures = (event: DragEvent) => {
    const pictures = [...event.dataTransfer.files].filter(({ type }) => type.startsWith('image/'))
    // The default is prevented only when the pictures were really taken. If `attach` returns
    // false, the event goes on as if nobody here had handled it.
    if (pictures.length > 0 && attach.current?.(pictures)) event.preventDefault()
  }
  return (
    <ChatContext value={chat}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: who has no pointer has a button for it */}
      <section className="kr-chat-pane" onDrop={takePictures}>
        <header>
          {headerLeading}
          <IconButton
            icon={<MessageSquareDashed />}
            label={t('aiChat.header.clearTitle')}
            disabled={isReading || isAsking}
            onClick={() => (hasBegun(chat.store.getState().messages) ? setClearing(true) : chat.startOver())}
          />
        </header>
        <ConfirmActionDialog
          open={isClearing}
          title={t('aiChat.header.clearTitle')}
          description={t('shell.sidebar.deleteConversationDescription')}
          confirmLabel={t('shell.sidebar.delete')}
          onClose={() => setClearing(false)}
          onConfirm={() => {
            setClearing(false)
            chat.startOver()
          }}
        />
        {cover && <div className="kr-chat-cover">{cover}</div>}
        <KeepAlive visible={!cover}>
          {task?.target && (
            <TaskAnchor task={task} onClear={() => chat.store.setState({ workingTask: undefined })} />
          )}
          <MessageList intro={intro} toEndRef={toEnd} />
          <ProgressLine />
          <Composer onSent={() => toEnd.current?.()} attachRef={attach} />
        </KeepAlive>
      </section>
    </ChatContext>
  )
}
