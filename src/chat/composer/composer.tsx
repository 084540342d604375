/*
 * Lets the user write a message, with attachments, references to operations and a quote, and hands
 * it to the chat. Text, files and the message being edited live in the conversation's draft; the
 * quote, the queue and the running state come from its store. Typing, pasting, choosing and
 * speaking all change the draft, and Enter or the button leads to submit, which sends a new
 * message or replaces an edited one. A submission made while something is still being read is
 * remembered and repeated by an effect. The endpoint picker works on the same draft and field and
 * gets each key before the composer does.
 */
import {
  type KeyboardEvent,
  memo,
  type ReactNode,
  type Ref,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { replyLanguageOptions } from '../../ai/reply-languages'
import { clipped, startOf } from '../../base/clipped'
import { said } from '../../locales/said'
import { elapsedText } from '../../locales/written'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import { secretsOfPage } from '../../platform/secrets-of-page'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import {
  ArrowUp,
  AtSign,
  FileText,
  Languages,
  ListEnd,
  Paperclip,
  Pencil,
  Route,
  Square,
  Target,
  X,
  Zap,
} from '../../ui-kit/icons'
import { Select } from '../../ui-kit/select'
import { Spinner } from '../../ui-kit/spinner'
import { useChat, useChatState } from '../column/chat-context'
import { isRunning } from '../conversation/conversation-state'
import { cardsOf } from '../model/change-cards'
import { useAssistantPreferences } from './assistant-preferences'
import { type Attachment, acceptedFiles } from './attachment'
import { clearDraft } from './draft'
import { EndpointPicker, optionId } from './endpoint-picker'
import { useAttachments } from './use-attachments'
import { useEndpointPicker } from './use-picker'
import { VoiceButton } from './voice-button'
import './composer.css'

/** Who writes while the conversation moves to another document writes on there. */
let wasWriting = false

interface ComposerProps {
  onSent: () => void
  /** Adds files that fell elsewhere. */
  attachRef?: Ref<(files: Iterable<File>) => boolean>
}

/** Where the user writes. */
export function Composer({ onSent, attachRef }: ComposerProps) {
  const { t } = useTranslation()
  const { draft, store, send, editMessage, pause } = useChat()
  // The draft keeps the message as it was when editing began. Below it is looked up by its id, so
  // that the current list decides whether it still exists.
  const { text, attachments, editing: taken } = useStore(draft)
  // Once the message is gone, what was to replace it is a new one.
  const editing = useChatState(({ messages }) => taken && messages.find(({ id }) => id === taken.id))
  /** What was said since goes with the message that is replaced. */
  const following = useChatState(({ messages }) =>
    editing ? messages.length - 1 - messages.findIndex(({ id }) => id === editing.id) : 0,
  )
  // Tells whether a later message holds a change that was already applied, for the second half of
  // the note. The check of the count is needed: with 0, slice(-0) would return the whole
  // conversation.
  const isApplied = useChatState(
    ({ messages }) =>
      following > 0 &&
      cardsOf(messages.slice(-following), 'patch').some(({ status }) => status === 'applied'),
  )
  const isLoading = useChatState((state) => state.history === 'reading')
  const isBusy = useChatState(isRunning)
  // The waiting message as one line: its text or, if it has none, the names of its files, such as
  // "a.png, b.png".
  const queued = useChatState(
    (state) => state.queued?.text || state.queued?.files?.map(({ name }) => name).join(', '),
  )
  const quote = useChatState((state) => state.quote)
  const language = useAssistantPreferences((state) => state.language)

  const field = useRef<HTMLTextAreaElement>(null)
  // The cleanup of a layout effect runs before the field leaves the page, while it can still be
  // the active element. In a passive effect the focus would already be lost. The flag is reset as
  // soon as it is read, so that a composer mounted later doesn't take the focus without cause.
  useLayoutEffect(() => {
    const own = field.current
    if (wasWriting) own?.focus()
    wasWriting = false
    return () => {
      wasWriting = document.activeElement === own
    }
  }, [])
  const listId = useId()
  const picker = useEndpointPicker(draft, field)
  const { notice, addFiles, remove } = useAttachments(draft)
  // The parent gets the same function that pasting and choosing use, renewed after each render.
  useImperativeHandle(attachRef, () => addFiles)

  const isAwaited = useTroubleshootStore((state) => state.awaitsMessage)
  useEffect(() => {
    if (!isAwaited) return
    field.current!.focus()
    // Taken back at once, so that the next request changes the value again and moves the focus
    // once more.
    useTroubleshootStore.setState({ awaitsMessage: false })
  }, [isAwaited])
  useEffect(() => {
    if (!editing) return
    // The length is read from the field itself, which already holds the draft's text when the
    // effect runs.
    const { length } = field.current!.value
    field.current!.focus()
    field.current!.setSelectionRange(length, length)
  }, [editing])

  // A history that is still being read holds a message back just as an unfinished file does.
  const isReading = isLoading || attachments.some((attachment) => attachment.isReading)
  // Files can go without a text, but spaces alone are not a message.
  const canSend = Boolean(text.trim() || attachments.length > 0)
  /** Sent before a picture or the conversation itself was read: it goes as soon as that is there. */
  const [isWaiting, setWaiting] = useState(false)
  // Sends what the draft holds, or remembers the wish while something is being read. Both the user
  // and the effect below call it.
  function submit() {
    // This also ends an earlier wait: once everything is read, or nothing is left to send, it
    // stores false.
    setWaiting(canSend && isReading)
    if (!canSend || isReading) return
    // These three fields matter only while the message is being written; the rest is what a sent
    // file consists of.
    const files = attachments.map(({ id: _, isReading: __, previewUrl: ___, ...file }) => file)
    // The text, the files and the edited message were taken from this render, so clearing the
    // draft first doesn't empty what is sent below.
    clearDraft(draft)
    picker.close()
    if (editing) editMessage(editing.id, text.trim(), files)
    else send(text.trim(), files)
    // Neither call is handed the quote, so it stays in the store until they have been made.
    store.setState({ quote: null })
    onSent()
  }
  // Repeats a submission that had to wait. It runs the submit of the render in which the reading
  // ended, so words added in the meantime go along: "Hello" submitted early and continued to
  // "Hello there" is sent as the latter.
  useEffect(() => {
    if (isWaiting && !isReading) submit()
  }, [isWaiting, isReading])

  function onKeyDown(event: KeyboardEvent) {
    // The keys that end a composition belong to the input method; some tell so only by this number.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    // The picker comes first, so that with its list open Enter can choose an operation instead of
    // sending.
    const isTaken = picker.takeKey(event)
    const sends = !isTaken && event.key === 'Enter' && !event.shiftKey
    if (sends) submit()
    // Without this, Enter would also put a line break into the field. Shift and Enter pass through
    // and do just that.
    if (isTaken || sends) event.preventDefault()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it notices that the focus has left
    <div
      className="kr-composer"
      data-stays-clear
      onBlur={({ relatedTarget, currentTarget }) =>
        !currentTarget.contains(relatedTarget) && picker.isOpen && picker.close()
      }
    >
      {editing && (
        <Bar
          icon={<Pencil />}
          label={t('aiChat.composer.editing')}
          title={startOf(editing.content, 60)}
          close={t('aiChat.composer.cancelEdit')}
          onClose={() => clearDraft(draft)}
        />
      )}
      {following > 0 && (
        <p className="kr-composer-note">
          {t('aiChat.composer.editingRemoves', { count: following })}
          {isApplied && ` ${t('aiChat.composer.editingKeeps')}`}
        </p>
      )}
      {quote && (
        <Bar
          icon={quote.kind === 'endpoint' ? <Target /> : <Route />}
          label={t(`aiChat.composer.${quote.kind === 'endpoint' ? 'focusedOn' : 'refiningScenario'}`)}
          title={quote.title}
          close={t('aiChat.composer.removeQuote')}
          onClose={() => store.setState({ quote: null })}
        />
      )}
      {attachments.length > 0 && <Attachments attachments={attachments} onRemove={remove} />}
      {picker.isOpen && (
        <EndpointPicker
          id={listId}
          items={picker.items}
          marked={picker.marked}
          onMark={picker.setMarked}
          onChoose={picker.choose}
        />
      )}
      <textarea
        ref={field}
        // Without a text the browser takes the placeholder for one from left to right.
        dir={text ? 'auto' : undefined}
        rows={1}
        autoComplete="off"
        value={text}
        placeholder={t('aiChat.placeholder')}
        aria-label={t('aiChat.composer.messageAria')}
        aria-autocomplete="list"
        aria-controls={picker.isOpen ? listId : undefined}
        aria-activedescendant={picker.items[picker.marked] ? optionId(listId, picker.marked) : undefined}
        onChange={({ target }) => {
          // The draft gets the text before the picker looks for a mention, since both work on the
          // same draft.
          draft.setState({ text: target.value })
          picker.follow()
        }}
        // Escape has closed the list, and is not to open it again.
        onKeyUp={({ key }) => key !== 'Escape' && picker.follow()}
        onClick={picker.follow}
        onKeyDown={onKeyDown}
        // Each message leaves without them. In a large document they are found while somebody still writes.
        onFocus={() => void secretsOfPage().catch(() => {})}
        onPaste={(event) => addFiles(event.clipboardData.files) && event.preventDefault()}
      />
      {notice && (
        <p className="kr-composer-note" role="alert">
          {said(notice)}
        </p>
      )}
      {queued && (
        <p className="kr-composer-note">
          {t('aiChat.composer.queued')}: {clipped(queued, 120)}
        </p>
      )}
      <footer>
        <AddFiles onChoose={addFiles} />
        <Button
          className="kr-composer-api"
          size="xs"
          variant="ghost"
          leadingIcon={<AtSign />}
          aria-label={t('aiChat.composer.referenceApi')}
          title={t('aiChat.composer.referenceApi')}
          disabled={!picker.hasEndpoints}
          aria-expanded={picker.isOpen}
          onMouseDown={(event) => event.preventDefault()}
          onClick={picker.browse}
        >
          {t('aiChat.composer.selectApi')}
        </Button>
        <VoiceButton
          language={language}
          onSaid={(said) => draft.setState(({ text }) => ({ text: text ? `${text} ${said}` : said }))}
        />
        <Preferences />
        <span />
        <Elapsed />
        {isBusy && (
          <IconButton
            variant="secondary"
            icon={<Square fill="currentcolor" />}
            label={t('aiChat.composer.stop')}
            onClick={pause}
          />
        )}
        {(!isBusy || canSend) && (
          <IconButton
            variant="primary"
            icon={<ArrowUp />}
            label={t('aiChat.composer.send')}
            title={t(`aiChat.composer.${isBusy ? 'sendInterruptTitle' : 'sendTitle'}`)}
            disabled={!canSend}
            loading={isWaiting && isReading}
            onClick={submit}
          />
        )}
      </footer>
    </div>
  )
}

/**
 * Here "close" is only the label of the button; "onClose" is what it does.
 */
interface BarProps {
  icon: ReactNode
  label: string
  title: string
  close: string
  onClose: () => void
}

/** What the message is about. */
const Bar = ({ icon, label, title, close, onClose }: BarProps) => (
  <div className="kr-composer-bar">
    {icon}
    {label}
    <strong>{title}</strong>
    <IconButton icon={<X />} label={close} onClick={onClose} />
  </div>
)

interface AttachmentsProps {
  attachments: readonly Attachment[]
  onRemove: (id: string) => void
}

/**
 * Lists the attached files, with a preview where one has a URL and an icon otherwise. A file can
 * be removed while it is still being read.
 */
function Attachments({ attachments, onRemove }: AttachmentsProps) {
  const { t } = useTranslation()
  return (
    <ul className="kr-composer-files">
      {attachments.map(({ id, name, previewUrl, isReading }) => (
        <li key={id} aria-busy={isReading}>
          {previewUrl ? <img src={previewUrl} alt="" /> : <FileText aria-hidden="true" />}
          {isReading && <Spinner />}
          <span title={name}>{name}</span>
          <IconButton
            icon={<X />}
            label={t('aiChat.composer.removeAttachment', { name })}
            onClick={() => onRemove(id)}
          />
        </li>
      ))}
    </ul>
  )
}

/**
 * A button that stands for a hidden file input and opens its dialog by clicking it.
 */
function AddFiles({ onChoose }: { onChoose: (files: File[]) => void }) {
  const { t } = useTranslation()
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <>
      <input
        ref={chooser}
        type="file"
        hidden
        multiple
        accept={acceptedFiles}
        aria-label={t('aiChat.composer.addAttachment')}
        onChange={({ currentTarget }) => {
          // Copied into an array before the reset below, which empties the input's own list of
          // files.
          onChoose([...(currentTarget.files ?? [])])
          // The same file can be chosen again.
          currentTarget.value = ''
        }}
      />
      <IconButton
        icon={<Paperclip />}
        label={t('aiChat.composer.addAttachment')}
        onClick={() => chooser.current!.click()}
      />
    </>
  )
}

/** How the assistant is to answer. No key that is pressed in the message draws it anew. */
const Preferences = memo(function Preferences() {
  const { t } = useTranslation()
  // Taken without a selector, since every field but the helper's own state is needed; as there are
  // no props either, only the preferences and the interface language cause a new render.
  const { language, setLanguage, sendMode, setSendMode } = useAssistantPreferences()
  const isPatient = sendMode === 'queue'
  return (
    <>
      <Select
        iconOnly
        variant="ghost"
        leadingIcon={<Languages />}
        ariaLabel={t('aiChat.composer.responseLanguage')}
        value={language}
        onValueChange={setLanguage}
        options={replyLanguageOptions.map(({ value, label }) => ({
          value,
          label: value === 'auto' ? t('aiChat.composer.languageAuto') : label,
        }))}
      />
      <IconButton
        icon={isPatient ? <ListEnd /> : <Zap />}
        label={t('aiChat.composer.toggleMode')}
        title={t(`aiChat.composer.${isPatient ? 'modeQueueTitle' : 'modeInterruptTitle'}`)}
        aria-pressed={isPatient}
        onClick={() => setSendMode(isPatient ? 'interrupt' : 'queue')}
      />
    </>
  )
})

/** How long the last answer took. */
function Elapsed() {
  const isBusy = useChatState(isRunning)
  // Before a duration is known it counts as 0, and nothing is shown.
  const seconds = useChatState((state) => state.elapsed) ?? 0
  // Hidden during work, so that the previous duration isn't taken for that of the answer in
  // progress.
  if (isBusy || seconds <= 0) return null
  return <small>{elapsedText(seconds)}</small>
}
