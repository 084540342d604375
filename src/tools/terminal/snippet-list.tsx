/*
 * Renders the stored commands as a list whose entries can be run, copied or removed, with a header
 * button that opens an input for a new one. The input is uncontrolled and closes in one way, by
 * its blur: Enter and Escape merely move the focus to the header button, and the blur handler then
 * hands over what the field holds. Running is left to the caller through `onRun`, while the
 * commands live in the shared store.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { Plus, Trash2 } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import { CopyButton } from '../copy-button'
import { useTerminalSnippetsStore } from './snippets-store'

/** Commands that run in the terminal with a click. */
export function SnippetList({ onRun }: { onRun: (command: string) => void }) {
  const { t } = useTranslation()
  const { snippets, addSnippet, removeSnippet } = useTerminalSnippetsStore()
  const [isAdding, setAdding] = useState(false)
  const toggle = useRef<HTMLButtonElement>(null)

  return (
    <section className="kr-snippets" aria-label={t('panels.snippets')}>
      <header>
        <h3>{t('panels.snippets')}</h3>
        <IconButton
          ref={toggle}
          icon={<Plus />}
          label={t('panels.addSnippet')}
          active={isAdding}
          // Else the press itself would leave the input and close it, and the click open it again.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => (isAdding ? toggle.current!.focus() : setAdding(true))}
        />
      </header>
      {isAdding && (
        <TextInput
          autoFocus
          size="xs"
          aria-label={t('panels.addSnippet')}
          placeholder={t('panels.snippetPlaceholder')}
          onBlur={(event) => {
            // A click elsewhere keeps the text as well, since each blur ends here. The store turns
            // down a blank text and a command already listed.
            addSnippet(event.target.value)
            setAdding(false)
          }}
          onKeyDown={(event) => {
            // Must come before the focus moves: focus() fires the blur synchronously, and that
            // handler reads the value. With "rm -rf build" typed, Escape empties the field first,
            // so nothing is added.
            if (event.key === 'Escape') event.currentTarget.value = ''
            if (event.key === 'Escape' || event.key === 'Enter') toggle.current!.focus()
          }}
        />
      )}
      {snippets.length === 0 && !isAdding && <EmptyState size="compact" title={t('panels.snippetsEmpty')} />}
      <ul>
        {snippets.map((command) => (
          <li key={command}>
            <button type="button" title={t('panels.runCommand')} onClick={() => onRun(command)}>
              {command}
            </button>
            <CopyButton text={command} label={t('panels.copyCommand', { command })} />
            <IconButton
              icon={<Trash2 />}
              label={t('panels.removeSnippet')}
              onClick={() => removeSnippet(command)}
            />
          </li>
        ))}
      </ul>
      <p>{t('panels.snippetsTip')}</p>
    </section>
  )
}
