/*
 * Lets the user narrow a diagram to one table or ask for all of them. The search text is the sole
 * state; matches are derived from it on each render and keep the order of `tables`, so the first
 * match is also the most important one. A choice goes straight to `onChoose`, and nothing of it is
 * kept here.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { TextInput } from '../../ui-kit/text-input'
import './part-choice.css'

interface PartChoiceProps {
  /** The keys of all tables, the most important first. */
  tables: readonly string[]
  /** Without a table all are wanted. */
  onChoose: (table: string | undefined) => void
}

const mostShown = 12

/** Asks which part of hundreds of tables to draw. */
export function PartChoice({ tables, onChoose }: PartChoiceProps) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const wanted = search.trim().toLowerCase()
  // The search is lowercased but the keys are not, so they have to come in lower case. An empty
  // search matches every table.
  const found = tables.filter((table) => table.includes(wanted))
  return (
    <form
      className="kr-part-choice"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        // Enter takes the first match, even before anything is typed; with no match it does
        // nothing.
        if (found[0]) onChoose(found[0])
      }}
    >
      <h3>{t('database.er.partTitle', { count: tables.length })}</h3>
      <p>{t('database.er.partDesc')}</p>
      <TextInput
        autoFocus
        type="search"
        placeholder={t('database.er.findTable')}
        aria-label={t('database.er.findTable')}
        value={search}
        onChange={({ target }) => setSearch(target.value)}
      />
      <ul>
        {found.slice(0, mostShown).map((table) => (
          <li key={table}>
            <Button size="xs" onClick={() => onChoose(table)}>
              {table}
            </Button>
          </li>
        ))}
      </ul>
      {found.length > mostShown && <p>{t('database.er.moreTables', { count: found.length - mostShown })}</p>}
      {found.length === 0 && <p>{t('database.er.noSuchTable')}</p>}
      <Button variant="ghost" size="xs" onClick={() => onChoose(undefined)}>
        {t('database.er.allTables')}
      </Button>
    </form>
  )
}
