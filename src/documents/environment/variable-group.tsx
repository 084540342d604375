import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import type { Variable } from '../../request/model/variables'
import { Button } from '../../ui-kit/button'
import { Plus } from '../../ui-kit/icons'
import { useVariablesStore } from '../variables/variables-store'
import { addVariable } from './change-variables'
import { VariableRow } from './variable-row'

interface VariableGroupProps {
  title: string
  hint?: string
  addLabel: string
  /** Beside others that may be as empty, each names what can be added. */
  isOneOfMany?: boolean
  /** What its variables have in common. */
  place: Pick<Variable, 'scope' | 'serverId'>
}

export function VariableGroup({ title, hint, addLabel, isOneOfMany = false, place }: VariableGroupProps) {
  const { t } = useTranslation()
  const headingId = useId()
  const [newestId, setNewestId] = useState<string>()
  const isOwn = ({ scope, serverId }: Variable) =>
    scope === place.scope && (serverId || undefined) === place.serverId
  // Lists of ids stay the same while values are typed.
  const ids = useVariablesStore(useShallow(({ variables }) => variables.filter(isOwn).map(({ id }) => id)))
  const [removed, setRemoved] = useState<RemovedVariable[]>([])
  const rows = withRemoved(ids, removed)
  const duplicates = useVariablesStore(useShallow(({ variables }) => duplicateIds(variables.filter(isOwn))))
  const add = () => setNewestId(addVariable(place))

  return (
    <section className="kr-variable-group" aria-labelledby={headingId}>
      <header>
        <h4 id={headingId}>
          {title} {ids.length > 0 && <span className="kr-variable-count">{ids.length}</span>}
        </h4>
        {hint && <p>{hint}</p>}
        {ids.length > 0 && (
          <Button size="xs" variant="ghost" leadingIcon={<Plus />} onClick={add}>
            {addLabel}
          </Button>
        )}
      </header>
      {rows.length === 0 ? (
        <button type="button" className="kr-variable-none" onClick={add} aria-label={addLabel}>
          {isOneOfMany ? addLabel : t('environment.emptyVars')}
        </button>
      ) : (
        <>
          <div className="kr-variable-head" aria-hidden="true">
            <span>{t('environment.columnOn')}</span>
            <span>{t('environment.name')}</span>
            <span>{t('environment.columnValue')}</span>
          </div>
          <ul aria-labelledby={headingId}>
            {rows.map((row, index) =>
              typeof row === 'string' ? (
                <VariableRow
                  key={row}
                  id={row}
                  isDuplicate={duplicates.includes(row)}
                  isNew={row === newestId}
                  onNext={index === rows.length - 1 ? add : undefined}
                  onRemoved={(name, takeBack) =>
                    setRemoved((all) => [...all, { id: row, index, name, takeBack }])
                  }
                />
              ) : (
                <li key={row.id} className="kr-variable-removed">
                  <span>{t('shell.delete.removed', { name: row.name })}</span>
                  <Button
                    size="xs"
                    variant="ghost"
                    onClick={() => {
                      row.takeBack()
                      setRemoved((all) => all.filter((other) => other !== row))
                    }}
                  >
                    {t('common.undo')}
                  </Button>
                </li>
              ),
            )}
          </ul>
        </>
      )}
    </section>
  )
}

interface RemovedVariable {
  id: string
  /** Among the rows: those below stay where the mouse is. */
  index: number
  name: string
  takeBack: () => void
}

function withRemoved(
  ids: readonly string[],
  removed: readonly RemovedVariable[],
): (string | RemovedVariable)[] {
  const rows: (string | RemovedVariable)[] = [...ids]
  for (const each of removed.toSorted((a, b) => a.index - b.index)) rows.splice(each.index, 0, each)
  return rows
}

/** Disabled namesakes are alternatives that the user keeps. */
function duplicateIds(variables: readonly Variable[]): string[] {
  const named = variables.filter(({ enabled, name }) => enabled && name.trim())
  const counts = new Map<string, number>()
  for (const { name } of named) counts.set(name.trim(), (counts.get(name.trim()) ?? 0) + 1)
  return named.filter(({ name }) => counts.get(name.trim())! > 1).map(({ id }) => id)
}
