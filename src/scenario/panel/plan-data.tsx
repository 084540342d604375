/*
 * Shows the rows of data that a plan carries, for the whole scenario and for single steps, and
 * then the inputs that the user has to give. Each input is matched by name with the values given
 * so far. Secrets are replaced by a fixed mask on both ways: in tables by the name of the column,
 * for inputs by their kind.
 */
import { useTranslation } from 'react-i18next'
import { isSecretName } from '../../base/secret-name'
import type { DataInput } from '../model/flow/data-flow'
import type { DataRow } from '../model/plan/scenario-plan'
import type { Variables } from '../model/run/scenario-report'
import type { ScenarioPayload } from './scenario-payload'

/**
 * Of one fixed length, so that it doesn't tell how long the secret is.
 */
const hidden = '••••••••'

/** The data that a plan brings, and what the user has to give. */
export function PlanData({ plan, values }: Extract<ScenarioPayload, { kind: 'data' }>) {
  const { t } = useTranslation()
  const { definition, steps, dataInputs } = plan
  const rows = definition.data ?? []
  // Steps without a request, without data or with an empty list all drop out here.
  const own = steps.filter(({ raw }) => raw.request?.data?.length)
  if (dataInputs.length + rows.length + own.length === 0) {
    return <p className="kr-scenario-none">{t('scenario.noDataNeeded')}</p>
  }
  return (
    <>
      <DatasetTable title={t('scenario.scenarioDataset')} rows={rows} />
      {own.map(({ index, ref, raw }) => (
        <DatasetTable key={index} title={t('scenario.stepDataset', { ref })} rows={raw.request!.data!} />
      ))}
      {dataInputs.length > 0 && (
        <ul className="kr-scenario-inputs">
          {dataInputs.map((input) => (
            <li key={input.name}>
              <strong>{input.label}</strong>
              <span className="kr-scenario-chip">{input.kind}</span>
              <span className="kr-scenario-chip">{input.location}</span>
              <code>{`{{${input.name}}}`}</code>
              <Given input={input} values={values} />
            </li>
          ))}
        </ul>
      )}
    </>
  )
}

function Given({ input: { name, kind }, values }: { input: DataInput; values: Variables }) {
  const { t } = useTranslation()
  // Asks whether the name is there, not whether its value is truthy: an empty text counts as
  // given, and an inherited name such as "toString" does not.
  if (!Object.hasOwn(values, name)) return <em>{t('scenario.required')}</em>
  if (kind !== 'secret') return <span>{values[name]}</span>
  return (
    <small>
      {hidden} {t('scenario.provided')}
    </small>
  )
}

function DatasetTable({ title, rows }: { title: string; rows: readonly DataRow[] }) {
  const { t } = useTranslation()
  // Rows may differ in their keys: {a, b} and {b, c} give the columns a, b, c in the order of
  // first sight, and a row has a blank cell where it lacks one.
  const columns = [...new Set(rows.flatMap((row) => Object.keys(row)))]
  if (columns.length === 0) return null
  return (
    <section>
      <h3>
        {title}
        <small>{t('scenario.row', { count: rows.length })}</small>
      </h3>
      <div className="kr-scenario-dataset">
        <table>
          <thead>
            <tr>
              <th>#</th>
              {columns.map((column) => (
                <th key={column}>{`{{${column}}}`}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row, index) => (
              <tr key={index}>
                <td>{index + 1}</td>
                {columns.map((column) => (
                  <td key={column}>{isSecretName(column) && row[column] ? hidden : row[column]}</td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </section>
  )
}
