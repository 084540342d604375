import { useTranslation } from 'react-i18next'
import './kv-table.css'

export interface KvTableProps {
  /** A name that occurred several times has a list. */
  entries?: Record<string, unknown>
}

/** Names and values, such as the headers of a response. */
export function KvTable({ entries = {} }: KvTableProps) {
  const { t } = useTranslation()
  const rows = Object.entries(entries).flatMap(([name, values]) =>
    [values].flat().map((value, place) => ({ id: `${name}:${place}`, name, value: String(value ?? '') })),
  )
  return (
    <div className="kr-kv-table">
      <table>
        <thead>
          <tr>
            <th>{t('common.key')}</th>
            <th>{t('common.value')}</th>
          </tr>
        </thead>
        <tbody>
          {rows.map(({ id, name, value }) => (
            <tr key={id}>
              <td>{name}</td>
              <td>
                <bdi>{value}</bdi>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}
