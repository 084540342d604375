import { Menu } from '@ark-ui/react/menu'
import { memo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isSpecServer, type ServerRow } from '../../request/model/server-rows'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { Check, ChevronDown, FileUp, Globe, Plus } from '../../ui-kit/icons'
import { MenuSurface, MenuTrigger } from '../../ui-kit/menu-surface'
import { nameServer } from '../import/name-server'
import { addEnvironment } from './change-variables'
import { EnvironmentFileInput } from './environment-file-input'
import { openEnvironmentDialog } from './open-environment-dialog'
import './environment-select.css'

/** One of several places to go to. */
interface Servers {
  servers: readonly ServerRow[]
  /** Empty for none of them. */
  value: string
  onSelect: (id: string) => void
}

export interface EnvironmentSelectProps {
  /** What all requests follow. */
  common?: Servers
  /** What one request has of its own, where the empty id is the URL as typed. */
  own?: Servers & { inherited?: boolean }
  disabled?: boolean
  appearance?: 'segment' | 'chip'
  /** Offers none but these. */
  isClosed?: boolean
  /** What stands there while nothing is chosen. */
  placeholder?: string
}

/** To environments that are not in the list yet. */
const ways = [
  { id: 'new', icon: <Plus />, label: 'environment.newEnvironment' },
  { id: 'import', icon: <FileUp />, label: 'environment.postman.import' },
]

const withoutSlash = (url: string) => url.replace(/\/$/, '')

/** Host and path; other texts as they are. */
function shortUrl(url: string): string {
  if (!URL.canParse(url)) return url
  const { host, pathname } = new URL(url)
  return host ? withoutSlash(host + pathname) : url
}

const isDocuments = (row: ServerRow) => isSpecServer(row)
const isUsers = (row: ServerRow) => !isSpecServer(row)

export const EnvironmentSelect = memo(function EnvironmentSelect({
  common,
  own,
  disabled = false,
  appearance = 'segment',
  isClosed = false,
  placeholder,
}: EnvironmentSelectProps) {
  const { t } = useTranslation()
  const filePicker = useRef<HTMLInputElement>(null)
  const chosenIn = (choice?: Servers) => choice?.servers.find(({ id }) => id === choice.value)
  // An address of its own leaves a request the variables that all have.
  const current = chosenIn(own) ?? chosenIn(common)
  // Where nothing else can be chosen, the address stands beside it.
  const name = current && (isClosed || isUsers(current)) ? current.name : ''
  const text = current
    ? name || (appearance === 'chip' ? shortUrl : withoutSlash)(current.url) || t('environment.unnamedEnv')
    : (placeholder ?? (own ? t('debug.customUrl') : ''))
  const isFollowing = common !== undefined && (!own || own.inherited === true)

  const rowsOf = (rows: readonly ServerRow[], owner: 'all' | 'own', chosen: string | undefined) =>
    rows.map((row) => ({
      id: `${owner}:${row.id}`,
      name: row.name || shortUrl(row.url) || t('environment.unnamedEnv'),
      url: row.url,
      isChecked: row.id === chosen,
    }))
  const groups: { label: string; rows: ReturnType<typeof rowsOf> }[] = []
  if (common) {
    const document = {
      id: '',
      name: t('debug.documentDefault'),
      url: own?.servers.find(isDocuments)?.url ?? '',
    }
    const rows = [document, ...common.servers]
    const label = t('debug.forAllRequests')
    groups.push({ label, rows: rowsOf(rows, 'all', isFollowing ? common.value : undefined) })
  }
  if (own) {
    const typed = { id: '', name: t('debug.customUrl'), url: '' }
    const rows = [...own.servers.filter(isDocuments), ...own.servers.filter(isUsers), typed]
    const chosen = isFollowing ? undefined : (chosenIn(own)?.id ?? '')
    groups.push({ label: common ? t('debug.forThisRequest') : '', rows: rowsOf(rows, 'own', chosen) })
  }

  /** For all requests where that can be: so are most environments meant. */
  const use = (common ?? own)!.onSelect
  function choose(chosen: string) {
    if (chosen === 'import') filePicker.current!.click()
    else if (chosen === 'new') {
      const environment = addEnvironment()
      use(environment)
      openEnvironmentDialog({ newId: environment })
    } else (chosen.startsWith('all:') ? common : own)!.onSelect(chosen.slice('all:'.length))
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
        aria-label={`${t('debug.hostEnvironments')}: ${text || t('debug.documentDefault')}`}
        title={current?.url || t(own ? 'debug.manualUrlTitle' : 'debug.globalEnvironment')}
      >
        <Globe aria-hidden="true" />
        {text && <span>{text}</span>}
        <ChevronDown size={13} aria-hidden="true" />
      </MenuTrigger>
      <Menu.Positioner>
        <MenuSurface className="kr-dropdown-menu kr-environment-menu">
          {groups.map(({ label, rows }) => (
            <Menu.ItemGroup key={label}>
              {label && <Menu.ItemGroupLabel className="kr-menu-heading">{label}</Menu.ItemGroupLabel>}
              {rows.map(({ id, name, url, isChecked }) => (
                <Menu.Item
                  key={id}
                  value={id}
                  title={url || undefined}
                  className="kr-menu-row"
                  role="menuitemradio"
                  aria-checked={isChecked}
                >
                  <span className="kr-menu-icon" aria-hidden="true">
                    {isChecked && <Check />}
                  </span>
                  <span className="kr-menu-label">{name}</span>
                  {url && shortUrl(url) !== name && (
                    <span className="kr-environment-menu-address">{shortUrl(url)}</span>
                  )}
                </Menu.Item>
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
          use(id)
          nameServer(id)
        }}
        onFail={() => showErrorToast(t('environment.postman.import'), t('environment.postman.invalid'))}
      />
    </Menu.Root>
  )
})
