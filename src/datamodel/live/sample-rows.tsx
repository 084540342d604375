/*
 * Renders sample rows as a table whose columns are the keys of the first row, with long values cut
 * off.
 */
import { useTranslation } from 'react-i18next'
import { cutOff } from '../../base/clipped'
import type { LiveRow } from '../../bridge/services/database'

/** A cell may hold a whole file. */
const longestCell = 500

export function SampleRows({ rows: [first, ...others] }: { rows: readonly LiveRow[] }) {
  const { t } = useTranslation()
  // An empty list leaves first undefined, and there would be no keys to make columns from.
  if (!first) return <p>{t('database.live.noSampleRows')}</p>
  // These names set the order of cells for all rows, so values stay under their heading even if a
  // row lists its keys differently.
  const names = Object.keys(first)
  return (
    <div className="kr-live-rows">
      <table>
        <thead>
          <tr>
            {names.map((name) => (
              <th key={name}>{name}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {[first, ...others].map((row, number) => (
            <tr key={number}>
              {names.map((name) => (
                <td key={name}>{row[name] === null ? <i>NULL</i> : shortened(String(row[name]))}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

const shortened = (text: string): string => cutOff(text, longestCell)
