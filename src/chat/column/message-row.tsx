/*
 * Draws one message: avatar, quote, text, cards and a footer with the time and the buttons. A
 * message of the system is just a remark, and one that is still loading shows dots in place of its
 * content and footer. The row changes nothing in the conversation itself; editing and the menu are
 * passed up to the list. An answer that altered nothing gets a remark saying so.
 */
import { memo, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { timeText } from '../../locales/written'
import { AppLogo } from '../../ui-kit/app-logo'
import { IconButton } from '../../ui-kit/icon-button'
import { Check, Copy, Ellipsis, Pencil, Route, Target } from '../../ui-kit/icons'
import { useCopy } from '../../ui-kit/use-copy'
import type { CardType } from '../model/cards'
import type { ChatMessage } from '../model/chat-session'
import { ChatCard } from './chat-card'
import { MessageText } from './message-text'

export interface MessageRowProps {
  message: ChatMessage
  /** The first of its group shows who speaks, the last one when. */
  isFirst: boolean
  isLast: boolean
  /**
   * Like `onMore`, this has to stay the same function between renders, or `memo` has no effect.
   */
  onEdit: (message: ChatMessage) => void
  /**
   * The button goes along so that the list can place its menu next to it.
   */
  onMore: (message: ChatMessage, button: HTMLElement) => void
}

/**
 * Compares props by identity, so a message has to be replaced by a new object for its change to
 * show.
 */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message, isFirst, isLast } = props
  const { t } = useTranslation()
  // Cards are optional in a stored message, hence the empty list.
  const { role, content, quote, cards = [], loading, timestamp } = message
  // Returns before the footer, so remarks have neither a time nor buttons.
  if (role === 'system') return <p className="kr-chat-remark">{content}</p>
  const isUser = role === 'user'
  // The footer's remark is for answers with text only. "Done" by itself gets it; with a patch
  // card, marked as a change or as a greeting, it doesn't. Quotes show on the user's messages
  // only, and cards and the buttons behind a text on the assistant's.
  return (
    <div className="kr-chat-message">
      {isFirst && (
        <span className="kr-chat-avatar" data-thinking={loading}>
          {isUser ? 'U' : <AppLogo width={20} height={20} />}
        </span>
      )}
      {loading ? (
        <p className="kr-chat-thinking">
          <Dots />
          {t('aiChat.thinking')}
        </p>
      ) : (
        <>
          {quote && isUser && (
            <span className="kr-chat-quote">
              {quote.kind === 'endpoint' ? <Target aria-hidden="true" /> : <Route aria-hidden="true" />}
              {quote.title}
            </span>
          )}
          {content && (
            <Bubble isFolded={isUser && content.length > longText}>
              <MessageText text={content} actions={isUser ? undefined : message.actions} />
            </Bubble>
          )}
          {!isUser && cards.map((card, index) => <ChatCard key={card.cardId ?? index} card={card} />)}
          <footer>
            {changesNothing(message) && <span>{t('aiChat.message.nothingChanged')}</span>}
            {isLast && <time dateTime={isoOf(timestamp)}>{timeText(timestamp, 'time')}</time>}
            <MessageActions {...props} />
          </footer>
        </>
      )}
    </div>
  )
})

/** These say themselves what became of them. */
const tellingCards = new Set<CardType>([
  'patch',
  'tool-confirm',
  'capability',
  'data-form',
  'scenario-fix',
  'scenario-plan',
  'scenario-run',
  'scenario-report',
])

/** A model may claim anything. */
const changesNothing = ({ role, content, greetingKey, isChange, cards = [] }: ChatMessage): boolean =>
  role === 'assistant' &&
  content !== '' &&
  !greetingKey &&
  !isChange &&
  !cards.some(({ type }) => tellingCards.has(type))

/** Mostly files that went along: their beginning tells enough. */
const longText = 1500

/**
 * Folds only what the row tells it to: a user's text of 1501 characters is folded, one of 1500 is
 * not, and an answer never is. The whole text is rendered either way, and `data-folded` leaves the
 * shortening to the styles.
 */
function Bubble({ isFolded, children }: { isFolded: boolean; children: ReactNode }) {
  const { t } = useTranslation()
  // Nothing sets this back to false, so an opened message stays open as long as it is mounted.
  const [isOpen, setOpen] = useState(false)
  return (
    <div className="kr-chat-bubble" data-folded={isFolded && !isOpen}>
      {children}
      {isFolded && !isOpen && (
        <button type="button" onClick={() => setOpen(true)}>
          {t('baseUi.showMore')}
        </button>
      )}
    </div>
  )
}

/** A stored time may be anything. */
const isoOf = (timestamp: number) =>
  Number.isFinite(timestamp) ? new Date(timestamp).toISOString() : undefined

/**
 * Hidden from screen readers, so a text has to stand beside it, as it does for thinking and
 * loading.
 */
export const Dots = () => (
  <span className="kr-chat-dots" aria-hidden="true">
    <i />
    <i />
    <i />
  </span>
)

/**
 * Copying needs some text and editing a message of the user; the menu is there for both sides.
 */
function MessageActions({ message, onEdit, onMore }: MessageRowProps) {
  const { t } = useTranslation()
  // `outcome` swaps the icon for a check mark once the text is copied. What is copied is the
  // content as stored, not as it is drawn.
  const { outcome, copy } = useCopy(1500)
  return (
    <span className="kr-chat-message-actions">
      {message.content && (
        <IconButton
          icon={outcome === 'copied' ? <Check /> : <Copy />}
          label={t('aiChat.message.copy')}
          onClick={() => void copy(message.content)}
        />
      )}
      {message.role === 'user' && (
        <IconButton icon={<Pencil />} label={t('aiChat.message.editTitle')} onClick={() => onEdit(message)} />
      )}
      <IconButton
        icon={<Ellipsis />}
        label={t('aiChat.message.moreTitle')}
        aria-haspopup="menu"
        onClick={({ currentTarget }) => onMore(message, currentTarget)}
      />
    </span>
  )
}
