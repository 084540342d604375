/*
 * Shows the table of a card and answers every edit with a whole new table for act, so what is kept
 * lives with the parent. Typing, an uploaded CSV and rows from a database all go through replace,
 * which calls act only if it finds no problem. Text that was refused is held apart from the table,
 * so that its cell can show it beside the error. Copying and downloading take all rows, also those
 * beyond the ones on view.
 */
import { memo, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isSecretName } from '../../../base/secret-name'
import { said } from '../../../locales/said'
import { parseCsv, toCsv } from '../../../platform/files/csv'
import { downloadCsv } from '../../../platform/files/download'
import { sanitizeFileName } from '../../../platform/files/file-name'
import { decodeText, mediaTypeOfBody } from '../../../request/model/answer-text'
import { Button } from '../../../ui-kit/button'
import { Check, Copy, Download, Pencil, Table2, TriangleAlert, Upload } from '../../../ui-kit/icons'
import { useCopy } from '../../../ui-kit/use-copy'
import { type DataTable, tableFromCsv, tableProblem } from '../../model/data-table'
import type { CardProps } from '../card-actions'
import { CardFrame } from '../card-frame'
import { DatabaseRowsPicker } from './database-rows-picker'
import './data-table-card.css'

/** Of a longer table only these are shown and typed into. */
const shownRows = 20

/** Test data that the user makes his own: by typing, from a file or from a database. */
export default memo(function DataTableCard({ card, act, disabled }: CardProps<'data-table'>) {
  const { t } = useTranslation()
  const say = (key: string, values?: object) => t(`aiChat.cards.dataTable.${key}`, { ...values })
  const { title, ref, columns, rows, caption } = card
  const { outcome, copy } = useCopy(1600)
  const chooser = useRef<HTMLInputElement>(null)
  // One id is enough for the error, since at most one cell is refused at a time.
  const errorId = useId()
  // Set once a table is accepted, and lost when the card is mounted anew.
  const [isEdited, setEdited] = useState(false)
  const [error, setError] = useState('')
  /** What was typed into a cell and can't be kept. */
  const [refused, setRefused] = useState<{ rows: DataTable['rows']; cell: string; text: string }>()

  /** Answers why the table can't be kept. */
  function replace(table: DataTable): string | undefined {
    const problem = tableProblem(table, t)
    // The problem is returned and not shown here, because the callers show it in different places:
    // this card for typing and files, the picker beside its statement.
    if (problem) return problem
    // An accepted table also clears an error that another source has left, such as a bad file
    // before a good query.
    setError('')
    setEdited(true)
    act(table)
    return undefined
  }

  function type(row: number, column: number, text: string) {
    // Copies the list of rows and the one row that changes, so the arrays of the card stay as they
    // are. The row index fits the full list, because the rows on view are its first ones.
    const edited = rows.with(row, rows[row]!.with(column, text))
    const problem = replace({ columns, rows: edited })
    setError(problem ?? '')
    // Remembers the rows it was typed over and the place, such as 1:1 for the second column of the
    // second row. The next cell that is accepted drops it.
    setRefused(problem ? { rows, cell: `${row}:${column}`, text } : undefined)
  }

  async function upload(file: File) {
    try {
      const bytes = new Uint8Array(await file.arrayBuffer())
      // Bytes in which a media type is recognised, as in an image, aren't taken for text, whatever
      // the file is called.
      const isText = mediaTypeOfBody(bytes) === undefined
      // An accepted table answers undefined, which becomes an empty text and so no error.
      setError(
        isText ? (replace(tableFromCsv(parseCsv(decodeText(bytes)), card)) ?? '') : say('csvReadError'),
      )
    } catch {
      // The caller doesn't wait for the upload, so a failure in reading or parsing has to end here
      // as a message.
      setError(say('csvReadError'))
    }
  }

  const counted = say('row', { count: rows.length })
  // Also serves as a flag: with 20 rows it is empty and the hint on editing stays away, with 21
  // both appear.
  const more = rows.length > shownRows ? ` · ${say('showingFirst', { count: shownRows })}` : ''
  return (
    <CardFrame
      icon={<Table2 />}
      title={title ?? say('defaultTitle')}
      aside={
        isEdited && (
          <span className="kr-data-table-edited">
            <Pencil aria-hidden="true" />
            {say('edited')}
          </span>
        )
      }
    >
      {ref && <code>{ref}</code>}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: whoever has no pointer scrolls with the keys */}
      <section className="kr-data-table" tabIndex={0} aria-label={title ?? say('defaultTitle')}>
        <table>
          <thead>
            <tr>
              {columns.map(({ key, label, type: kind }) => (
                <th key={key} title={kind ?? key}>
                  {label ?? key}
                  {kind && <small>{kind}</small>}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.slice(0, shownRows).map((cells, row) => (
              <tr key={row}>
                {columns.map(({ key, label }, column) => {
                  // A cell that the row lacks is treated like null: the input is empty and shows
                  // NULL as its placeholder. An empty text has no placeholder, so the two can be
                  // told apart.
                  const cell = cells[column] ?? null
                  // The rows are compared by identity. Once a new table comes in, from whatever
                  // source, the refused text no longer matches and vanishes without being reset.
                  const isRefused = refused?.rows === rows && refused.cell === `${row}:${column}`
                  return (
                    <td key={key}>
                      <input
                        spellCheck={false}
                        readOnly={disabled}
                        data-secret={isSecretName(key) || undefined}
                        aria-label={say('cellAria', { column: label ?? key, row: row + 1 })}
                        aria-invalid={isRefused || undefined}
                        aria-errormessage={isRefused ? errorId : undefined}
                        placeholder={cell === null ? 'NULL' : undefined}
                        value={isRefused ? refused.text : String(cell ?? '')}
                        onChange={({ target }) => type(row, column, target.value)}
                      />
                    </td>
                  )
                })}
              </tr>
            ))}
          </tbody>
        </table>
      </section>
      <p>
        {caption ?? counted}
        {more}
      </p>
      {more && <p>{say('editHint', { count: shownRows })}</p>}
      {error && (
        <p id={errorId} className="kr-card-alert" role="alert">
          <TriangleAlert aria-hidden="true" />
          {said(error)}
        </p>
      )}
      <footer>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={outcome === 'copied' ? <Check /> : <Copy />}
          onClick={() => void copy(toCsv(columns, rows))}
        >
          {say(outcome === 'copied' ? 'copied' : 'copyCsv')}
        </Button>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Download />}
          onClick={() =>
            downloadCsv(sanitizeFileName(`${ref ?? title ?? 'test-data'} test data`), columns, rows)
          }
        >
          {t('aiChat.cards.clientCode.download')}
        </Button>
        <Button
          size="xs"
          leadingIcon={<Upload />}
          disabled={disabled}
          onClick={() => chooser.current!.click()}
        >
          {say('uploadCsv')}
        </Button>
        <input
          ref={chooser}
          type="file"
          accept=".csv,text/csv"
          hidden
          onChange={({ target }) => {
            // The file must be taken out first, because clearing the value empties the list of
            // files.
            const [file] = target.files ?? []
            // The same file can be chosen again.
            target.value = ''
            // Nothing is uploaded when the choice ends without a file.
            if (file) void upload(file)
          }}
        />
        <DatabaseRowsPicker card={card} disabled={disabled} onReplace={replace} />
      </footer>
    </CardFrame>
  )
})
