/*
 * Lists the open tabs in a popover, where they can be searched and walked with the arrow keys.
 * TabList holds the search and hands it to each OpenTab, which decides for itself whether it
 * matches and renders nothing if not. So the page holds only the matches, and the keys find their
 * target by querying the page, not by an index into the tabs.
 */
import { type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { RequestMark } from '../../request/request-mark'
import { placeAfter } from '../../ui-kit/focus-by-key'
import { IconButton } from '../../ui-kit/icon-button'
import { Check, ChevronDown } from '../../ui-kit/icons'
import { Popover } from '../../ui-kit/popover'
import { TextInput } from '../../ui-kit/text-input'
import type { WorkspaceTab } from '../tabs/open-tabs'
import { tabTarget } from '../tabs/tab-target'
import { useTabFace } from '../tabs/use-tab-face'
import './open-tabs-menu.css'
import { useIsTouched } from './unsaved'

interface OpenTabsMenuProps {
  documentId: string
  tabs: readonly WorkspaceTab[]
  activeId: string
  onSelect: (id: string) => void
}

/** Finds one of many open tabs. */
export function OpenTabsMenu(props: OpenTabsMenuProps) {
  const { t } = useTranslation()
  return (
    <Popover
      title={
        <>
          {t('tabs.openTabs')} <small>{props.tabs.length}</small>
        </>
      }
      className="kr-open-tabs"
      trigger={
        <IconButton
          icon={<ChevronDown />}
          label={t('tabs.showOpenTabs')}
          // Among few tabs the arrow keys are faster.
          tabIndex={props.tabs.length > 3 ? 0 : -1}
        />
      }
    >
      {(close) => <TabList {...props} close={close} />}
    </Popover>
  )
}

function TabList({ documentId, tabs, activeId, onSelect, close }: OpenTabsMenuProps & { close: () => void }) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  // An empty search leaves an empty string, which every text includes, so all tabs are listed.
  const wanted = search.trim().toLocaleLowerCase()
  /** The field and the tabs are one row of places for the arrow keys. */
  const move = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    // Read afresh at each arrow key, since the search changes which buttons exist. The query
    // answers in document order, so the field comes before the tabs.
    const places = [...event.currentTarget.querySelectorAll<HTMLElement>('input, button')]
    const next = placeAfter(event, places.indexOf(event.target as HTMLElement), places.length)
    // Keeps the arrow from also moving the caret in the field or scrolling the list.
    event.preventDefault()
    places[next!]?.focus()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its field and buttons take the keys
    <div onKeyDown={move}>
      <TextInput
        type="search"
        size="xs"
        value={search}
        placeholder={t('tabs.searchOpenTabs')}
        aria-label={t('tabs.searchOpenTabs')}
        onChange={({ target }) => setSearch(target.value)}
        onKeyDown={(event) => {
          // Enter opens the topmost match: tabs that don't match render no list item, so the first
          // button in one is the first match. Its click takes the same way as the mouse, which
          // also closes the popover. Without a match nothing is clicked. The list has to lie
          // within the parent of the element that carries this handler, or the query won't find
          // it.
          if (event.key !== 'Enter') return
          event.currentTarget.parentElement?.querySelector<HTMLElement>('li > button')?.click()
        }}
      />
      <ul>
        {tabs.map((tab) => (
          <OpenTab
            key={tab.id}
            documentId={documentId}
            tab={tab}
            wanted={wanted}
            isActive={tab.id === activeId}
            onSelect={() => {
              onSelect(tab.id)
              close()
            }}
          />
        ))}
      </ul>
      <p role="status">{t('tabs.noMatchingTabs')}</p>
    </div>
  )
}

interface OpenTabProps {
  documentId: string
  tab: WorkspaceTab
  /** In lower case. */
  wanted: string
  isActive: boolean
  onSelect: () => void
}

function OpenTab({ documentId, tab, wanted, isActive, onSelect }: OpenTabProps) {
  const { t } = useTranslation()
  const { label, description, method, protocol } = useTabFace(tab)
  const isTouched = useIsTouched(tabTarget(documentId, tab))
  // Stands after the hooks, which have to run in the same order on each render whether the tab
  // matches or not. Label and description are searched as one text: with the label Pets and the
  // description GET /pets, a search for "pets get" matches across both.
  if (!`${label} ${description}`.toLocaleLowerCase().includes(wanted)) return null
  return (
    <li>
      <button type="button" className="kr-menu-row" title={description} onClick={onSelect}>
        <RequestMark method={method} protocol={protocol} />
        <span className="kr-menu-label">{label}</span>
        {isTouched && <span role="img" className="kr-unsaved" aria-label={t('tabs.unsavedChanges')} />}
        {isActive && <Check role="img" aria-label={t('tabs.currentTab')} />}
      </button>
    </li>
  )
}
