/*
 * Lets the user pick files, a folder or a name to save under, and answers with a list of paths, or
 * with null on cancel. Rows chosen in the list and text typed in the field both end in accept,
 * where typed text goes first. A typed path is looked up by the host, whose reply decides whether
 * it is entered, chosen or shown as an error. The listing and the error live in useFolder, and the
 * callback given to it drops the choice, the cursor and the warning, which belong to one folder.
 * Saving over a file takes two submits, with replacing kept between them.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { granted } from '../../bridge/answers'
import type { FolderEntry, ShellQuestion } from '../../bridge/services/shell'
import { said } from '../../locales/said'
import { Form } from '../../platform/form'
import { Button } from '../../ui-kit/button'
import { Folder } from '../../ui-kit/icons'
import { Modal } from '../../ui-kit/modal'
import { NativeSelect } from '../../ui-kit/native-select'
import { TextInput } from '../../ui-kit/text-input'
import { FileList } from './file-list'
import { FolderPath } from './folder-path'
import { useFolder } from './use-folder'
import { isAbsolute, joinPath, parentPath, visibleEntries } from './visible-entries'
import './file-chooser.css'

interface FileChooserProps {
  /**
   * A plain yes or no has no folder to show, so that kind is ruled out by type.
   */
  question: Exclude<ShellQuestion, { kind: 'confirm' }>
  onAnswer: (paths: string[] | null) => void
}

export function FileChooser({ question, onAnswer }: FileChooserProps) {
  const { t } = useTranslation()
  const { kind } = question
  const filters = kind === 'open-folder' ? [] : question.filters
  // An index into filters. The value filters.length, one past the end, stands for all files: it
  // finds no filter, and the empty list of endings then hides no file.
  const [filter, setFilter] = useState(0)
  const [chosen, setChosen] = useState<readonly string[]>([])
  const [cursor, setCursor] = useState(0)
  const [name, setName] = useState(kind === 'save-file' ? question.name : '')
  // True once the warning about the present name was shown; only then does a submit replace the
  // file.
  const [replacing, setReplacing] = useState(false)
  const list = useRef<HTMLDivElement>(null)
  const nameField = useRef<HTMLInputElement>(null)
  /** The typed folder that is being read. */
  const entering = useRef<string>(undefined)

  const { listing, error, setError, show, open, whenShown, remember } = useFolder(question.folder, () => {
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

  // The folder is passed only for typed paths, which may lie elsewhere than the folder on show.
  const finish = (paths: string[], folder?: string) => {
    remember(folder)
    onAnswer(paths)
  }

  // Typed text wins over the list. That is why choose empties the field when opening, and why a
  // file picked for saving goes through its name and so through the warning.
  async function accept() {
    const typed = name.trim()
    if (typed) return acceptTyped(await absolute(typed))
    if (!listing) return
    if (kind === 'save-file') return nameField.current?.focus()
    // With no row chosen, the folder on show is itself the answer.
    if (kind === 'open-folder') return finish([chosen[0] ?? listing.path])
    // Among files a chosen folder is no answer: it is opened, and the chooser stays.
    const folder = entries.find((entry) => entry.folder && entry.path === chosen[0])
    if (folder) return open(folder.path)
    if (chosen.length > 0) finish([...chosen])
  }

  /** A typed folder is entered, a typed file is the choice. */
  async function acceptTyped(path: string) {
    // Two submits of one path count as a double press only while the first is still being read.
    const isSecondTime = entering.current === path
    entering.current = path
    const answer = await window.shellApi!.listFolder(path)
    // Another path may have been typed during the wait; its mark has to stay.
    if (entering.current === path) entering.current = undefined
    // Who enters it and chooses it at once is not kept waiting for its list.
    if (isSecondTime && kind === 'open-folder' && answer.success) return finish([answer.listing.path], path)
    const isFile = answer.code === 'ENOTDIR'
    // The first submit stops here with a warning. On the second, replacing is true and the path
    // goes on to finish.
    if (isFile && kind === 'save-file' && !replacing) {
      // What failed before would stand where the warning belongs.
      setError(undefined)
      return setReplacing(true)
    }
    const isNew = kind === 'save-file' && answer.code === 'ENOENT'
    // The first ending of the filter is the default: "/home/new" becomes "/home/new.yaml". The new
    // path goes through acceptTyped again, so that a file already there under the longer name
    // still brings the warning. The dot is sought after the last separator, so one in a folder
    // name does not count.
    const [ending] = filters[filter]?.extensions ?? []
    // Without one it would be no file of its kind, and never be listed again.
    if (isNew && ending && !/\.[^\\/]+$/.test(path)) return acceptTyped(`${path}.${ending}`)
    // A file that exists is an answer unless a folder was asked for; a missing one only when
    // saving. What is left, a folder or a failure, goes to show.
    if (isFile ? kind !== 'open-folder' : isNew) return finish([path], parentPath(path))
    // Left in the field, the path would be entered again by the next submit instead of the list
    // being used.
    if (answer.success) setName('')
    show(answer)
  }
  async function absolute(typed: string) {
    // Whoever knows the whole path need not wait for the first folder.
    if (isAbsolute(typed)) return typed
    // Without a shown folder to start from, the host is asked for its default one.
    const { path, places } =
      (await whenShown()) ?? granted(await window.shellApi!.listFolder(undefined)).listing
    // The home folder is the first of the places.
    const named = typed.replace(/^~(?=[\\/]|$)/, () => places[0]!.path)
    // With a home of "/home", "~/x" becomes "/home/x" and is complete, while "x" is joined to the
    // folder on show. The replacement is a function because a "$" in the home path would have a
    // meaning in a replacement string.
    return isAbsolute(named) ? named : joinPath(path, named)
  }

  function choose(paths: string[], entry: FolderEntry, index: number) {
    setChosen(paths)
    setCursor(index)
    // The warning was about the name before, not about this row.
    setReplacing(false)
    // When saving, a click on a folder keeps the name, so that it can be carried into that folder.
    if (kind !== 'save-file') setName('')
    else if (!entry.folder) setName(entry.name)
  }

  const acceptLabel = { 'open-files': 'open', 'open-folder': 'chooseFolder', 'save-file': 'save' }[kind]
  // A typed name is enough even before a listing is there. Without one, opening files needs a
  // chosen row, while the other kinds need just the listing.
  const canAccept = name.trim() !== '' || (listing && (kind !== 'open-files' || chosen.length > 0))

  return (
    <Modal
      open
      onClose={() => onAnswer(null)}
      size="lg"
      scroll={false}
      title={t(question.title)}
      description={window.shellApi?.seesFilePaths === false && t('import.onServer')}
      initialFocusEl={() => (kind === 'save-file' ? nameField.current : list.current)}
      bodyClassName="kr-file-chooser"
      footer={
        <Form
          name={`file ${question.title}`}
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
              // After a warning about "pets.yaml", changing the name to "shop.yaml" has to lead to
              // a warning of its own.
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
                <option key={name} value={index}>
                  {name ? `${name} (${endingsOf(extensions)})` : endingsOf(extensions)}
                </option>
              ))}
              <option value={filters.length}>{t('fileChooser.allFiles')}</option>
            </NativeSelect>
          )}
          <Button onClick={() => onAnswer(null)}>{t('common.cancel')}</Button>
          <Button type="submit" variant={replacing ? 'danger' : 'primary'} disabled={!canAccept}>
            {t(`fileChooser.${replacing ? 'replace' : acceptLabel}`)}
          </Button>
        </Form>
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
        <FileList
          list={list}
          listing={listing}
          entries={entries}
          several={kind === 'open-files' && question.multiple}
          chosen={chosen}
          cursor={cursor}
          onChoose={choose}
          onEnter={(entry) => void (entry?.folder ? open(entry.path) : accept())}
          onUp={(folder) => void open(folder)}
          onPath={() => {
            nameField.current?.focus()
            // The list lets the typed character through, so it lands here and replaces the
            // selected text.
            nameField.current?.select()
          }}
        />
        {(error || replacing) && (
          <p className="kr-file-chooser-message" role="alert">
            {error ? said(error) : t('fileChooser.replaceWarning', { name: name.trim() })}
          </p>
        )}
      </div>
    </Modal>
  )
}

/** What people read, not search. Isolated: among Arabic words its first dot would stand at the other end. */
function endingsOf(extensions: readonly string[]): string {
  // Of eight endings six are shown, followed by "…".
  const shown = extensions.slice(0, 6).map((end) => `.${end}`)
  const endings = [...shown, ...(extensions.length > shown.length ? ['…'] : [])].join(', ')
  return `\u2068${endings}\u2069`
}
