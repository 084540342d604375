/*
 * Draws the list from which one thing is picked for viewing: an environment, a server of the
 * document or the shared variables. It holds no selection itself: a click reports a kind and an
 * id, and the parent's answer comes back as a prop that marks the current entry. Being in use is
 * separate from being in view and comes from its own hook, so the two marks can stand on different
 * entries.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { environmentUrl, type ServerRow } from '../../request/model/server-rows'
import type { EnvironmentProfile } from '../../request/model/variables'
import { Button } from '../../ui-kit/button'
import {
  CircleCheck,
  FileText,
  Globe,
  Lock,
  Plus,
  TriangleAlert,
  Variable as VariableIcon,
} from '../../ui-kit/icons'
import { useVariablesStore } from '../variables/variables-store'
import { useEnvironmentInUse } from './choose-environment'

/**
 * The shared variables are a single view and need no id. The kind keeps environments and document
 * servers apart, which come from separate lists.
 */
export type Selection = { kind: 'env' | 'doc'; id: string } | { kind: 'shared' }

interface EnvironmentRailProps {
  environments: readonly EnvironmentProfile[]
  documentServers: readonly ServerRow[]
  selection: Selection
  onSelect: (selection: Selection) => void
  /**
   * Takes no argument: the parent creates the environment and selects it.
   */
  onAdd: () => void
}

export function EnvironmentRail({
  environments,
  documentServers,
  selection,
  onSelect,
  onAdd,
}: EnvironmentRailProps) {
  const { t } = useTranslation()
  const activeId = useEnvironmentInUse()
  // Compares kind and id together, so a document server with the id of an environment would not be
  // marked along with it. The check against shared is there for the types, as only the other kinds
  // have an id.
  const isSelected = (kind: string, id: string) =>
    selection.kind === kind && selection.kind !== 'shared' && selection.id === id
  // The heading for document servers is left out when there are none, while the shared entry is
  // always there, so something can be selected even without environments or a document.
  return (
    <nav className="kr-environment-rail" aria-label={t('environment.environmentsLabel')}>
      <h3>{t('environment.environmentsLabel')}</h3>
      {environments.length === 0 && <p>{t('environment.noCustomEnvironments')}</p>}
      {environments.map(({ id, name, url }) => (
        <EnvironmentRailItem
          key={id}
          icon={<Globe />}
          name={name.trim() || t('environment.unnamedEnv')}
          note={url || t('environment.noBaseUrl')}
          isActive={id === activeId}
          isCurrent={isSelected('env', id)}
          onSelect={() => onSelect({ kind: 'env', id })}
          end={<EnvironmentMarks environment={{ id, name, url }} />}
        />
      ))}
      <Button variant="ghost" size="xs" leadingIcon={<Plus />} onClick={onAdd}>
        {t('environment.newEnvironment')}
      </Button>

      {documentServers.length > 0 && <h3>{t('environment.fromDocLabel')}</h3>}
      {documentServers.map(({ id, name, url }) => (
        <EnvironmentRailItem
          key={id}
          icon={<FileText />}
          name={name}
          note={url}
          isCurrent={isSelected('doc', id)}
          onSelect={() => onSelect({ kind: 'doc', id })}
          end={<Lock aria-label={t('environment.readOnly')} />}
        />
      ))}

      <h3>{t('environment.sharedLabel')}</h3>
      <EnvironmentRailItem
        icon={<VariableIcon />}
        name={t('environment.sharedTitle')}
        note={t('environment.sharedNote')}
        isCurrent={selection.kind === 'shared'}
        onSelect={() => onSelect({ kind: 'shared' })}
      />
    </nav>
  )
}

/**
 * The marks at the end of an environment's entry: a warning for an address that cannot be used,
 * and the number of its variables.
 */
function EnvironmentMarks({ environment: { id, url } }: { environment: EnvironmentProfile }) {
  const { t } = useTranslation()
  // The selector gives a number, so an edit to a variable's value does not render the marks again.
  // Disabled variables count too: with two enabled and one disabled the mark shows 3.
  const count = useVariablesStore(
    ({ variables }) =>
      variables.filter(({ scope, serverId }) => scope === 'environment' && serverId === id).length,
  )
  return (
    <>
      {url.trim() && !environmentUrl(url) && (
        <TriangleAlert data-tone="danger" role="img" aria-label={t('environment.invalidUrl')} />
      )}
      {count > 0 && (
        <span className="kr-variable-count" role="img" aria-label={t('environment.variableCount', { count })}>
          {count}
        </span>
      )}
    </>
  )
}

interface EnvironmentRailItemProps {
  icon: ReactNode
  name: string
  note: string
  /**
   * Left out for document servers and the shared entry, which never show the mark of being in use.
   */
  isActive?: boolean
  isCurrent: boolean
  onSelect: () => void
  end?: ReactNode
}

/**
 * One entry as a single button. When it is not current, aria-current is undefined and not false,
 * so the attribute is absent altogether. That matters beyond styling: after a deletion the focus
 * goes to the first element in the panel that has the attribute, whatever its value.
 */
function EnvironmentRailItem({
  icon,
  name,
  note,
  isActive,
  isCurrent,
  onSelect,
  end,
}: EnvironmentRailItemProps) {
  const { t } = useTranslation()
  return (
    <button
      type="button"
      className="kr-environment-item"
      title={note}
      aria-current={isCurrent || undefined}
      onClick={onSelect}
    >
      {icon}
      <span>
        <strong>
          {name}
          {isActive && (
            <CircleCheck data-tone="success" role="img" aria-label={t('environment.active')}>
              <title>{t('environment.active')}</title>
            </CircleCheck>
          )}
        </strong>
        <small>{note}</small>
      </span>
      {end}
    </button>
  )
}
