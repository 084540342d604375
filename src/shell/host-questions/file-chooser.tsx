import { File, Folder } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FolderEntry, ShellQuestion } from '../../bridge/services/shell'
import { timeText } from '../../locales/written'
import { formatBytes } from '../../platform/updates/amounts'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { NativeSelect } from '../../ui-kit/native-select'
import { TextInput } from '../../ui-kit/text-input'
import { findTyped, useTypedText } from '../../ui-kit/type-ahead'
import { FolderPath } from './folder-path'
import { useFolder } from './use-folder'
import { isAbsolute, joinPath, parentPath, visibleEntries } from './visible-entries'
import './file-chooser.css'

interface FileChooserProps {
  question: Exclude<ShellQuestion, { kind: 'confirm' }>
  onAnswer: (paths: string[] | null) => void
}

export function FileChooser({ question, onAnswer }: FileChooserProps) {
  const { t } = useTranslation()
  const { kind } = question
  const filters = kind === 'open-folder' ? [] : question.filters
  const [filter, setFilter] = useState(0)
  const [chosen, setChosen] = useState<readonly string[]>([])
  const [cursor, setCursor] = useState(0)
  const [name, setName] = useState(kind === 'save-file' ? question.name : '')
  const [replacing, setReplacing] = useState(false)
  const list = useRef<HTMLDivElement>(null)
  const nameField = useRef<HTMLInputElement>(null)
  const typedText = useTypedText()

  const { listing, error, setError, show, open, remember } = useFolder(question.folder, () => {
    setChosen([])
    setCursor(0)
    setReplacing(false)
  })
  const entries = listing
    ? visibleEntries(
        listing.entries,
        kind === 'open-folder'
          ? 'folders-only'
          : (filters[filter]?.extensions ?? []).map((end) => end.toLowerCase()),
      )
    : []

  const finish = (paths: string[], folder?: string) => {
    remember(folder)
    onAnswer(paths)
  }

  async function accept() {
    if (!listing) return
    const typed = name.trim()
    if (typed) return acceptTyped(absolute(typed))
    if (kind === 'save-file') return nameField.current?.focus()
    if (kind === 'open-folder') return finish([chosen[0] ?? listing.path])
    const folder = entries.find((entry) => entry.folder && entry.path === chosen[0])
    if (folder) return open(folder.path)
    if (chosen.length > 0) finish([...chosen])
  }

  /** A typed folder is entered, a typed file is the choice. */
  async function acceptTyped(path: string) {
    const answer = await window.shellApi!.listFolder(path)
    const isFile = answer.code === 'ENOTDIR'
    if (isFile && kind === 'save-file' && !replacing) return setReplacing(true)
    if (isFile ? kind !== 'open-folder' : kind === 'save-file' && answer.code === 'ENOENT')
      return finish([path], parentPath(path))
    if (answer.success) setName('')
    show(answer)
  }
  function absolute(typed: string) {
    const { path, places } = listing!
    // The home folder is the first of the places.
    const named = typed.replace(/^~(?=[\\/]|$)/, () => places[0]!.path)
    return isAbsolute(named) ? named : joinPath(path, named)
  }

  function choose(index: number, event: { shiftKey: boolean; ctrlKey: boolean; metaKey: boolean }) {
    const entry = entries[index]
    if (!entry) return
    const several = kind === 'open-files' && question.multiple
    if (several && event.shiftKey) {
      const range = entries.slice(Math.min(cursor, index), Math.max(cursor, index) + 1)
      setChosen([...new Set([...chosen, ...range.filter(({ folder }) => !folder).map(({ path }) => path)])])
    } else if (several && (event.ctrlKey || event.metaKey)) {
      setChosen(
        chosen.includes(entry.path) ? chosen.filter((path) => path !== entry.path) : [...chosen, entry.path],
      )
    } else setChosen([entry.path])
    setCursor(index)
    setReplacing(false)
    if (kind !== 'save-file') setName('')
    else if (!entry.folder) setName(entry.name)
  }

  function go(entry: FolderEntry | undefined) {
    if (entry?.folder) void open(entry.path)
    else void accept()
  }

  function press(event: KeyboardEvent) {
    // A path begins, and goes on in its field.
    if (event.key === '/' || event.key === '~') {
      nameField.current?.focus()
      return nameField.current?.select()
    }
    const steps: Record<string, number> = {
      ArrowDown: cursor + 1,
      ArrowUp: cursor - 1,
      Home: 0,
      End: entries.length - 1,
      PageDown: cursor + 10,
      PageUp: cursor - 10,
    }
    const step = steps[event.key]
    if (step !== undefined) {
      const index = Math.max(0, Math.min(entries.length - 1, step))
      choose(index, event)
      list.current?.children[index]?.scrollIntoView({ block: 'nearest' })
    } else if (event.key === 'Enter') go(entries[cursor])
    else if (event.key === 'Backspace' && listing?.parent) void open(listing.parent)
    else {
      const text = typedText(event)
      const found = text ? findTyped(text, entries, (entry) => entry.name, cursor) : undefined
      if (found === undefined) return
      choose(found, { shiftKey: false, ctrlKey: false, metaKey: false })
      list.current?.children[found]?.scrollIntoView({ block: 'nearest' })
    }
    event.preventDefault()
  }

  const acceptLabel = { 'open-files': 'open', 'open-folder': 'chooseFolder', 'save-file': 'save' }[kind]
  const canAccept = kind !== 'open-files' || chosen.length > 0 || name.trim() !== ''

  return (
    <Modal
      open
      onClose={() => onAnswer(null)}
      size="lg"
      scroll={false}
      title={t(question.title)}
      initialFocusEl={() => (kind === 'save-file' ? nameField.current : list.current)}
      bodyClassName="kr-file-chooser"
      footer={
        <form
          className="kr-file-chooser-footer"
          onSubmit={(event) => {
            event.preventDefault()
            void accept()
          }}
        >
          <TextInput
            ref={nameField}
            value={name}
            aria-label={t(kind === 'save-file' ? 'fileChooser.fileName' : 'fileChooser.path')}
            placeholder={t(kind === 'save-file' ? 'fileChooser.fileName' : 'fileChooser.path')}
            onChange={(event) => {
              setName(event.target.value)
              setReplacing(false)
            }}
          />
          {filters.length > 0 && (
            <NativeSelect
              aria-label={t('fileChooser.fileTypes')}
              value={String(filter)}
              onChange={(event) => setFilter(Number(event.target.value))}
            >
              {filters.map(({ name, extensions }, index) => (
                <option
                  key={name}
                  value={index}
                >{`${name} (${extensions.map((end) => `.${end}`).join(', ')})`}</option>
              ))}
              <option value={filters.length}>{t('fileChooser.allFiles')}</option>
            </NativeSelect>
          )}
          <Button onClick={() => onAnswer(null)}>{t('common.cancel')}</Button>
          <Button type="submit" variant={replacing ? 'danger' : 'primary'} disabled={!listing || !canAccept}>
            {t(`fileChooser.${replacing ? 'replace' : acceptLabel}`)}
          </Button>
        </form>
      }
    >
      <nav className="kr-file-chooser-places" aria-label={t('fileChooser.places')}>
        {listing?.places.map((place) => (
          <button
            key={place.path}
            type="button"
            aria-current={place.path === listing.path || undefined}
            onClick={() => void open(place.path)}
          >
            <Folder aria-hidden="true" />
            {place.name}
          </button>
        ))}
      </nav>
      <div className="kr-file-chooser-folder">
        <FolderPath listing={listing} onOpen={(path) => void open(path)} onError={setError} />
        <div
          ref={list}
          className="kr-file-chooser-list"
          role="listbox"
          tabIndex={0}
          aria-label={t('fileChooser.files', { folder: listing?.path ?? '' })}
          aria-multiselectable={kind === 'open-files' && question.multiple}
          aria-activedescendant={entries[cursor] && `kr-file-${cursor}`}
          onKeyDown={press}
        >
          {entries.map((entry, index) => (
            <div
              key={entry.path}
              id={`kr-file-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={chosen.includes(entry.path)}
              data-cursor={index === cursor || undefined}
              onClick={(event: MouseEvent) => choose(index, event)}
              onDoubleClick={() => go(entry)}
              onKeyDown={undefined}
            >
              {entry.folder ? <Folder aria-hidden="true" /> : <File aria-hidden="true" />}
              <span>{entry.name}</span>
              <small>{timeText(entry.modifiedAt, 'day')}</small>
              <small>{entry.folder ? '' : formatBytes(entry.sizeBytes)}</small>
            </div>
          ))}
          {listing && entries.length === 0 && <p>{t('fileChooser.empty')}</p>}
        </div>
        {(error || replacing) && (
          <p className="kr-file-chooser-message" role="alert">
            {error ?? t('fileChooser.replaceWarning', { name: name.trim() })}
          </p>
        )}
      </div>
    </Modal>
  )
}
