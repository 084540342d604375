/*
 * Shows folders as a collapsible tree of toggle buttons under a root entry, and lets a new folder
 * be named in a row inside its future parent. The selection and the place of the naming row belong
 * to the caller and arrive as props; only the collapsed folders and the typed text are state here.
 * Starting a folder selects its parent, and finishing or cancelling closes the row and puts the
 * focus on the selected entry.
 */
import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { IconButton } from '../../ui-kit/icon-button'
import { Check, ChevronRight, Folder as FolderIcon, FolderPlus } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { TextInput } from '../../ui-kit/text-input'
import type { Folder } from './folder-tree'

export interface FolderPickerProps {
  folders: Folder[]
  /** Null for the root. */
  selected: string | null
  onSelect: (folder: string | null) => void
  /** Names that are in use. */
  taken: Set<string>
  /** The parent of the folder that is being named; undefined while none is. */
  creatingIn: string | null | undefined
  onCreatingChange: (parent: string | null | undefined) => void
  onCreate: (name: string, parent: string | null) => void
}

/** Chooses one of a document's folders, or makes one on the spot. */
export function FolderPicker(props: FolderPickerProps) {
  const { folders, selected, onSelect, creatingIn, onCreatingChange } = props
  const { t } = useTranslation()
  const label = useId()
  const list = useRef<HTMLUListElement>(null)
  // Holds the closed folders rather than the open ones, so a folder that has just been created
  // starts out open.
  const [collapsed, setCollapsed] = useState<string[]>([])
  const open = (name: string | null) => setCollapsed(collapsed.filter((other) => other !== name))

  // The parent must be open, because the naming row is rendered inside its list. Selecting it
  // first means that after a cancel the parent is still the pressed entry, where the focus then
  // goes.
  const begin = (parent: string | null) => {
    onSelect(parent)
    onCreatingChange(parent)
    open(parent)
  }
  /** The field goes, so the focus returns to the chosen folder. */
  const end = (change: () => void) =>
    changeAndFocus(
      () => {
        // For a creation this hands over the name before the row is closed. The caller can select
        // the new folder in the same step, and the lookup below then finds that folder as the
        // pressed one.
        change()
        onCreatingChange(undefined)
      },
      () => list.current!.querySelector('[aria-pressed="true"]'),
    )

  // The strict comparison keeps the two empty values apart: null puts the row under the root,
  // while undefined matches no place, since callers pass a name or null.
  const creation = (parent: string | null) =>
    creatingIn === parent && (
      <li>
        <FolderNameRow
          taken={props.taken}
          onCancel={() => end(() => {})}
          onCreate={(name) => end(() => props.onCreate(name, parent))}
        />
      </li>
    )
  // The pressed state is more than a hint for assistive technology: the focus lookup after naming
  // searches the list for it, so exactly the selected entry has to carry it.
  const choice = (name: string | null, text: string) => (
    <button type="button" aria-pressed={selected === name} onClick={() => onSelect(name)}>
      <FolderIcon />
      <span>{text}</span>
      {selected === name && <Check />}
    </button>
  )
  // Calls itself for the children. A folder without children has a blank in place of the toggle,
  // and gets a list only while a folder is being named in it.
  const row = ({ name, label, children }: Folder) => {
    const isOpen = !collapsed.includes(name)
    return (
      <li key={name}>
        <div>
          {children.length > 0 ? (
            <button
              type="button"
              className="kr-folder-toggle"
              aria-label={label}
              aria-expanded={isOpen}
              onClick={() => (isOpen ? setCollapsed([...collapsed, name]) : open(name))}
            >
              <ChevronRight className="kr-directional" />
            </button>
          ) : (
            <span className="kr-folder-toggle" />
          )}
          {choice(name, label)}
          <IconButton
            icon={<FolderPlus />}
            label={t('folderDialog.titleCreateSub', { folder: name })}
            disabled={creatingIn !== undefined}
            onClick={() => begin(name)}
          />
        </div>
        {isOpen && (children.length > 0 || creatingIn === name) && (
          <ul>
            {creation(name)}
            {children.map(row)}
          </ul>
        )}
      </li>
    )
  }

  return (
    <section className="kr-folder-picker" aria-labelledby={label}>
      <header>
        <span id={label}>{t('addToSpec.folder')}</span>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<FolderPlus />}
          disabled={creatingIn !== undefined}
          onClick={() => begin(null)}
        >
          {t('addToSpec.newFolder')}
        </Button>
      </header>
      <ul ref={list}>
        <li>
          <div>{choice(null, t('addToSpec.root'))}</div>
        </li>
        {creation(null)}
        {folders.map(row)}
      </ul>
    </section>
  )
}

interface FolderNameRowProps {
  taken: Set<string>
  onCreate: (name: string) => void
  onCancel: () => void
}

/**
 * Defined outside the component so that its identity stays the same. React calls a ref callback
 * again whenever it gets a new function, so an inline one would grab the focus on every render.
 */
const focus = (field: HTMLInputElement | null) => field?.focus()

function FolderNameRow({ taken, onCreate, onCancel }: FolderNameRowProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const name = text.trim()
  // Compared after trimming and with case: "Pets " collides with "Pets", but "pets" does not.
  const isTaken = taken.has(name)
  const create = () => {
    // Enter gets here without passing the disabled button, so the condition is checked again.
    if (name && !isTaken) onCreate(name)
  }

  // While an input method is composing, Enter and Escape belong to it and must neither create nor
  // cancel.
  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    // Both keys mean the folder and not the dialog around it.
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Enter') create()
    else onCancel()
  }
  return (
    <>
      <div className="kr-folder-name-row">
        <TextInput
          ref={focus}
          size="xs"
          value={text}
          placeholder={t('addToSpec.folderNamePlaceholder')}
          aria-label={t('addToSpec.newFolder')}
          aria-invalid={isTaken}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKeyDown}
        />
        <Button size="xs" disabled={!name || isTaken} onClick={create}>
          {t('addToSpec.createFolder')}
        </Button>
        <Button size="xs" variant="ghost" onClick={onCancel}>
          {t('addToSpec.cancel')}
        </Button>
      </div>
      {isTaken && <Notice variant="warning">{t('folderDialog.duplicate')}</Notice>}
    </>
  )
}
