/*
 * Shows the entries of a folder as a listbox and turns clicks and keys into calls to its parent.
 * It keeps neither choice nor cursor: both come in as props, and choose works out the next ones
 * and hands them to onChoose. Keys go through press, which finds a row by step or by typed letters
 * and then takes the same way as a click. Entering a row, going up and starting a path are left to
 * the parent.
 */
import type { KeyboardEvent, MouseEvent, RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import { formatBytes } from '../../base/byte-size'
import type { FolderEntry, FolderListing } from '../../bridge/services/shell'
import { timeText } from '../../locales/written'
import { FileIcon, Folder } from '../../ui-kit/icons'
import { findTyped, useTypedText } from '../../ui-kit/type-ahead'

interface FileListProps {
  list: RefObject<HTMLDivElement | null>
  /** Nothing until the first folder was read. */
  listing: FolderListing | undefined
  entries: readonly FolderEntry[]
  /** Whether several files can be chosen. */
  several: boolean
  chosen: readonly string[]
  /** The entry that keys start from. */
  cursor: number
  onChoose: (paths: string[], entry: FolderEntry, cursor: number) => void
  onEnter: (entry: FolderEntry | undefined) => void
  onUp: (folder: string) => void
  /** Somebody begins to type a path. */
  onPath: () => void
}

/**
 * The part that mouse and keyboard events share, so that choose can take either.
 */
type Keys = Pick<MouseEvent, 'shiftKey' | 'ctrlKey' | 'metaKey'>
/**
 * For typed letters: the Shift of a capital letter must not extend the choice.
 */
const noKeys: Keys = { shiftKey: false, ctrlKey: false, metaKey: false }

/** What a folder holds, to choose from by mouse and by key. */
export function FileList(props: FileListProps) {
  const { list, listing, entries, several, chosen, cursor, onChoose, onEnter, onUp, onPath } = props
  const { t } = useTranslation()
  const typedText = useTypedText()

  // An empty list has no entry at any index, so a key pressed there ends at the check below.
  function choose(index: number, { shiftKey, ctrlKey, metaKey }: Keys) {
    const entry = entries[index]
    if (!entry) return
    const { path } = entry
    // Runs from the cursor to the row in either direction, both included, and leaves out folders.
    // From row 2 up to row 0, a folder, it gives the files of rows 1 and 2.
    const range = () =>
      entries
        .slice(Math.min(cursor, index), Math.max(cursor, index) + 1)
        .flatMap((each) => (each.folder ? [] : [each.path]))
    // A range is added to what was chosen, and the Set keeps a file that is in both from counting
    // twice.
    if (several && shiftKey) onChoose([...new Set([...chosen, ...range()])], entry, index)
    else if (several && (ctrlKey || metaKey)) {
      // If leaving the path out makes the list shorter, it was chosen and is now dropped;
      // otherwise it is added.
      const others = chosen.filter((each) => each !== path)
      onChoose(others.length < chosen.length ? others : [...chosen, path], entry, index)
    } else onChoose([path], entry, index)
  }

  function chooseByKey(index: number, keys: Keys) {
    choose(index, keys)
    // Rows are the first children of the list and in the order of entries, so the index fits both.
    list.current?.children[index]?.scrollIntoView({ block: 'nearest' })
  }

  // A key that is used here must not scroll the page as well, hence preventDefault at the end. The
  // start of a path returns before that, as its character still has to reach the field.
  function press(event: KeyboardEvent) {
    // A path begins, and goes on in its field.
    if (event.key === '/' || event.key === '~') return onPath()
    const steps: Record<string, number> = {
      ArrowDown: cursor + 1,
      ArrowUp: cursor - 1,
      Home: 0,
      End: entries.length - 1,
      PageDown: cursor + 10,
      PageUp: cursor - 10,
    }
    // Compared with undefined, since Home gives 0. Steps past an end stop there: PageDown from row
    // 3 of 8 asks for 13 and gets 7.
    const step = steps[event.key]
    if (step !== undefined) chooseByKey(Math.max(0, Math.min(entries.length - 1, step)), event)
    else if (event.key === 'Enter') onEnter(entries[cursor])
    else if (event.key === 'Backspace' && listing?.parent) onUp(listing.parent)
    else {
      const text = typedText(event)
      const found = text ? findTyped(text, entries, (entry) => entry.name, cursor) : undefined
      // Keys that mean nothing here, such as Tab, keep what the browser does with them.
      if (found === undefined) return
      chooseByKey(found, noKeys)
    }
    event.preventDefault()
  }

  return (
    <div
      ref={list}
      className="kr-file-chooser-list"
      role="listbox"
      tabIndex={0}
      aria-label={t('fileChooser.files', { folder: listing?.path ?? '' })}
      aria-multiselectable={several}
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
          onDoubleClick={() => onEnter(entry)}
          onKeyDown={undefined}
        >
          {entry.folder ? <Folder aria-hidden="true" /> : <FileIcon aria-hidden="true" />}
          <span>{entry.name}</span>
          <small>{timeText(entry.modifiedAt, 'day')}</small>
          <small>{entry.folder ? '' : formatBytes(entry.sizeBytes)}</small>
        </div>
      ))}
      {listing && entries.length === 0 && (
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: a list to choose from has to hold something
        <p role="option" tabIndex={-1} aria-disabled="true" aria-selected="false">
          {t('fileChooser.empty')}
        </p>
      )}
    </div>
  )
}
