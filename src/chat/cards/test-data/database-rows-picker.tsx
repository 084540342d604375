/*
 * Offers a button that opens a panel, where a statement is run on a saved connection and its rows
 * replace the table. The statement is a suggestion from the dialect and a guessed table name until
 * the user types one, which is then kept for the document and card. run reshapes the answer and
 * gives it to onReplace. If the table is accepted, the statement is forgotten and the panel
 * closes; after a refusal or a failed query both stay, with the message below.
 */
import { useContext, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../../base/error-text'
import type { DatabaseProfile } from '../../../bridge/services/database'
import { isDatabaseAvailable } from '../../../datamodel/connections/database-api'
import { useDatabaseConnectionStore } from '../../../datamodel/connections/database-connection-store'
import { runReadOnlyQuery } from '../../../datamodel/connections/read-only-query'
import { useKeptForm } from '../../../documents/records/use-kept-form'
import { said } from '../../../locales/said'
import { goTo } from '../../../platform/navigation'
import { Button } from '../../../ui-kit/button'
import { IconButton } from '../../../ui-kit/icon-button'
import { Database, X } from '../../../ui-kit/icons'
import { NativeSelect } from '../../../ui-kit/native-select'
import { Notice } from '../../../ui-kit/notice'
import { TextArea } from '../../../ui-kit/text-area'
import { ChatContext } from '../../column/chat-context'
import type { DataTableCard } from '../../model/cards'
import { columnsNamed, type DataTable, guessTableName } from '../../model/data-table'

/** As the host reads them. */
const mostRows = 200

/**
 * Dialects differ in how they limit rows: sqlserver gives SELECT TOP (200) * FROM your_table, and
 * any dialect not named here gets LIMIT 200. The table name is put in as it stands, without
 * quotes.
 */
export function sampleSelectStatement(dialect: string, table = 'your_table'): string {
  if (dialect === 'sqlserver') return `SELECT TOP (${mostRows}) * FROM ${table}`
  if (dialect === 'oracle') return `SELECT * FROM ${table} FETCH FIRST ${mostRows} ROWS ONLY`
  return `SELECT * FROM ${table} LIMIT ${mostRows}`
}

interface DatabaseRowsPickerProps {
  card: DataTableCard
  disabled: boolean
  /** Answers why the table can't be kept. */
  onReplace: (table: DataTable) => string | undefined
}

/** Fills a table with rows of a saved database connection. */
export function DatabaseRowsPicker({ card, disabled, onReplace }: DatabaseRowsPickerProps) {
  const { t } = useTranslation()
  const say = (key: string, values?: object) => t(`aiChat.cards.dataPull.${key}`, { ...values })
  const { profiles, activeProfileId, hydrate } = useDatabaseConnectionStore()
  const [isOpen, setOpen] = useState(false)
  const [chosenId, setChosenId] = useState<string>()
  const documentId = useContext(ChatContext)?.documentId ?? ''
  // Null means that nothing was typed, which is not the same as a statement that was emptied.
  const typed = useKeptForm<string | null>(documentId, `rows ${card.cardId}`, null)
  const [isRunning, setRunning] = useState(false)
  const [outcome, setOutcome] = useState<{ error?: string; success?: string }>({})
  // Stands below all hooks, since React needs the same hooks in the same order in every render.
  if (!isDatabaseAvailable()) return null

  // The user's choice comes first, then the active connection, then the first one. A choice that
  // is no longer in the list falls through, and an empty list leaves no profile, which shows the
  // notice instead.
  const profile =
    profiles.find(({ id }) => id === chosenId) ??
    profiles.find(({ id }) => id === activeProfileId) ??
    profiles[0]
  // An emptied field stays empty, because only null brings the suggestion. With a test for any
  // falsy value, deleting the last character would fill it again.
  const sql = typed.value ?? (profile ? sampleSelectStatement(profile.dialect, guessTableName(card)) : '')
  const isBusy = isRunning || disabled

  function toggle() {
    setOutcome({})
    setOpen(!isOpen)
    // isOpen still holds the state before the click, so the connections are loaded on opening and
    // not on closing.
    if (!isOpen) void hydrate()
  }

  async function run() {
    if (!profile) return setOutcome({ error: say('errSelectConnection') })
    if (!sql.trim()) return setOutcome({ error: say('errEnterStatement') })
    setRunning(true)
    // Clears the message of the last run, so that an old error isn't taken for the answer to this
    // one.
    setOutcome({})
    try {
      const { columns, rows, rowCount, capped } = await runReadOnlyQuery(profile.id, sql)
      // Rows come as objects by column name and are laid out in the order of the columns: the
      // column name and a row with name Eve give a row with the one cell Eve. A value that is
      // absent becomes null.
      const error = onReplace({
        columns: columnsNamed(columns),
        rows: rows.map((row) => columns.map((column) => row[column] ?? null)),
      })
      // The query worked but the table can't be kept, so the statement stays and can be narrowed.
      if (error) return setOutcome({ error })
      typed.forget()
      setOpen(false)
      // Shown outside the panel, which has just been closed, so the message can still be seen.
      setOutcome({
        success: say('success', { count: rowCount, capped }),
      })
    } catch (error) {
      // An error without a text of its own gets a general message, since an empty one would show
      // nothing.
      setOutcome({ error: errorText(error) || say('errQueryFailed') })
    } finally {
      // Also runs after the early return for a refused table; otherwise the fields would stay
      // locked.
      setRunning(false)
    }
  }

  return (
    <>
      <Button
        size="xs"
        variant="ghost"
        leadingIcon={<Database />}
        disabled={disabled}
        aria-expanded={isOpen}
        onClick={toggle}
      >
        {say('pullButton')}
      </Button>
      {outcome.success && (
        <p className="kr-database-rows-success" role="status">
          {outcome.success}
        </p>
      )}
      {isOpen && (
        <div className="kr-database-rows">
          {profile ? (
            <>
              <header>
                <NativeSelect
                  size="xs"
                  fluid
                  aria-label={say('connectionAria')}
                  value={profile.id}
                  disabled={isBusy}
                  onChange={({ target }) => {
                    setChosenId(target.value)
                    // A statement typed for one database isn't carried over to another. Null
                    // brings back the suggestion, now in the dialect of the new connection.
                    typed.change(null)
                    setOutcome({})
                  }}
                >
                  {profiles.map((each) => (
                    <option key={each.id} value={each.id}>
                      {nameOf(each)}
                    </option>
                  ))}
                </NativeSelect>
                <IconButton icon={<X />} label={say('closeAria')} disabled={isRunning} onClick={toggle} />
              </header>
              <TextArea
                rows={3}
                size="xs"
                aria-label={say('sqlAria')}
                value={sql}
                disabled={isBusy}
                onChange={({ target }) => typed.change(target.value)}
              />
              <p>{say('hint', { dialect: profile.dialect, max: mostRows })}</p>
              {outcome.error && (
                <p className="kr-card-alert" role="alert">
                  {said(outcome.error)}
                </p>
              )}
              <Button size="xs" loading={isRunning} disabled={disabled} onClick={() => void run()}>
                {say('run')}
              </Button>
            </>
          ) : (
            <Notice action={{ label: say('openDataModel'), onClick: () => goTo('/models') }}>
              {say('noConnection')}
            </Notice>
          )}
        </div>
      )}
    </>
  )
}

/**
 * Parts that are missing or empty leave no separator behind: shop with mysql and no database gives
 * shop · mysql.
 */
const nameOf = ({ name, dialect, database }: DatabaseProfile): string =>
  [name, dialect, database].filter(Boolean).join(' · ')
