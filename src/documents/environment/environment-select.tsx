import { Menu } from '@ark-ui/react/menu'
import { Check, ChevronDown, FileUp, Globe, Plus } from 'lucide-react'
import { memo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isSpecServer, type ServerRow } from '../../request/model/server-rows'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { MenuSurface, MenuTrigger } from '../../ui-kit/menu-surface'
import { nameServer } from '../import/name-server'
import { addEnvironment } from './change-variables'
import { EnvironmentFileInput } from './environment-file-input'
import { openNewEnvironment } from './open-environment-dialog'
import './environment-select.css'

export interface EnvironmentSelectProps {
  servers: readonly ServerRow[]
  /** Empty for the URL as typed. */
  value: string
  disabled?: boolean
  onSelect: (id: string) => void
  appearance?: 'segment' | 'chip'
  /** Whether one request's base URL is chosen or that of all requests. */
  scope?: 'request' | 'global'
  /** The request follows the global choice, whatever `value` says. */
  inherited?: boolean
  /** Offers to follow the global choice. */
  onInherit?: () => void
  /** Offers none but these. */
  isClosed?: boolean
  /** What stands there while nothing is chosen. */
  placeholder?: string
}

// A menu can't hold an item with an empty value.
const manual = '__custom_environment__'
const inherit = '__inherit_environment__'
const add = '__new_environment__'
const bring = '__import_environment__'

/** To environments that are not in the list yet. */
const ways = [
  { id: add, icon: <Plus />, label: 'environment.newEnvironment' },
  { id: bring, icon: <FileUp />, label: 'environment.postman.import' },
]

const withoutSlash = (url: string) => url.replace(/\/$/, '')

/** Host and path; other texts as they are. */
function shortUrl(url: string): string {
  if (!URL.canParse(url)) return url
  const { host, pathname } = new URL(url)
  return host ? withoutSlash(host + pathname) : url
}

export const EnvironmentSelect = memo(function EnvironmentSelect({
  servers,
  value,
  disabled = false,
  onSelect,
  appearance = 'segment',
  scope = 'request',
  inherited = false,
  onInherit,
  isClosed = false,
  placeholder,
}: EnvironmentSelectProps) {
  const { t } = useTranslation()
  const filePicker = useRef<HTMLInputElement>(null)
  const isGlobal = scope === 'global'
  const defaultText = isGlobal ? t('debug.documentDefault') : t('debug.customUrl')
  const current = servers.find(({ id }) => id === value)
  // Where nothing else can be chosen, the address stands beside it.
  const isNamed = current && (isClosed || !isSpecServer(current)) && current.name
  const text = !current
    ? (placeholder ?? defaultText)
    : appearance === 'chip'
      ? isNamed || shortUrl(current.url) || t('environment.unnamedEnv')
      : withoutSlash(current.url)
  const checked = inherited ? inherit : (current?.id ?? manual)
  const groups = [
    {
      label: isGlobal ? defaultText : t('debug.hostCustom'),
      rows: [{ id: manual, name: isGlobal ? '' : t('debug.manual'), url: '' }],
    },
    { label: t('debug.hostDocument'), rows: servers.filter(isSpecServer) },
    { label: t('debug.hostEnvironments'), rows: servers.filter((row) => !isSpecServer(row)) },
  ].filter(({ rows }) => rows.length > 0)

  function choose(id: string) {
    if (id === inherit) onInherit?.()
    else if (id === bring) filePicker.current!.click()
    else if (id === add) {
      const environment = addEnvironment()
      onSelect(environment)
      openNewEnvironment(environment)
    } else onSelect(id === manual ? '' : id)
  }

  return (
    <Menu.Root
      onSelect={(details) => choose(details.value)}
      positioning={{ placement: 'bottom-start', gutter: 6, strategy: 'fixed' }}
      lazyMount
      unmountOnExit
    >
      <MenuTrigger
        className="kr-environment-select"
        data-appearance={appearance}
        data-empty={!current || undefined}
        disabled={disabled}
        aria-label={`${t(isGlobal ? 'debug.globalEnvironment' : 'debug.envRequestAria')}: ${text}`}
        title={current?.url || (isGlobal ? defaultText : t('debug.manualUrlTitle'))}
      >
        <Globe aria-hidden="true" />
        <span>{text}</span>
        <ChevronDown size={13} aria-hidden="true" />
      </MenuTrigger>
      <Menu.Positioner>
        <MenuSurface className="kr-dropdown-menu kr-environment-menu">
          <p className="kr-environment-menu-hint">
            {t(isGlobal ? 'debug.globalEnvironmentHint' : 'debug.baseUrlHint')}
          </p>
          <Menu.Separator className="kr-menu-separator" />
          {onInherit && (
            <Choice id={inherit} checked={checked}>
              <span className="kr-menu-label">{t('debug.followGlobal')}</span>
            </Choice>
          )}
          {groups.map(({ label, rows }) => (
            <Menu.ItemGroup key={label}>
              <Menu.ItemGroupLabel className="kr-environment-menu-group">{label}</Menu.ItemGroupLabel>
              {rows.map(({ id, name, url }) => (
                <Choice key={id} id={id} checked={checked} title={url}>
                  <span className="kr-menu-label">{id === manual ? defaultText : shortUrl(url)}</span>
                  {name && <span className="kr-environment-menu-name">{name}</span>}
                </Choice>
              ))}
            </Menu.ItemGroup>
          ))}
          {!isClosed && (
            <>
              <Menu.Separator className="kr-menu-separator" />
              {ways.map(({ id, icon, label }) => (
                <Menu.Item key={id} value={id} className="kr-menu-row">
                  <span className="kr-menu-icon" aria-hidden="true">
                    {icon}
                  </span>
                  <span className="kr-menu-label">{t(label)}</span>
                </Menu.Item>
              ))}
            </>
          )}
        </MenuSurface>
      </Menu.Positioner>
      <EnvironmentFileInput
        ref={filePicker}
        onImport={(id) => {
          onSelect(id)
          nameServer(id)
        }}
        onFail={() => showErrorToast(t('environment.postman.import'), t('environment.postman.invalid'))}
      />
    </Menu.Root>
  )
})

interface ChoiceProps {
  id: string
  /** The id of the checked one. */
  checked: string
  title?: string
  children: React.ReactNode
}

function Choice({ id, checked, title, children }: ChoiceProps) {
  const isChecked = id === checked
  return (
    <Menu.Item
      value={id}
      title={title || undefined}
      className="kr-menu-row"
      role="menuitemradio"
      aria-checked={isChecked}
    >
      <span className="kr-menu-icon" aria-hidden="true">
        {isChecked && <Check />}
      </span>
      {children}
    </Menu.Item>
  )
}
