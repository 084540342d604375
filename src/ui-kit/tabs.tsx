/*
 * Shows a row of tabs and the page of the chosen one, built on the Ark UI tabs. Ark keeps track of
 * the chosen tab: the caller names the first and hears of changes, but can't switch tabs through a
 * prop later.
 */
import { Tabs as ArkTabs } from '@ark-ui/react/tabs'
import type { ReactNode } from 'react'
import { classNames } from './class-names'
import './tabs.css'

export interface TabPage {
  /**
   * Ties a tab to its page and serves as the React key, so it has to be unique within `pages`.
   */
  value: string
  label: ReactNode
  content: ReactNode
}

export interface TabsProps {
  pages: readonly TabPage[]
  /** The page shown first; else the first one. */
  defaultValue?: string
  onValueChange?: (value: string) => void
  /** Pages keep their state once they were shown; otherwise a page exists only while it is looked at. */
  keepPages?: boolean
  ariaLabel?: string
  listClassName?: string
}

export function Tabs({
  pages,
  defaultValue,
  onValueChange,
  keepPages = false,
  ariaLabel,
  listClassName,
}: TabsProps) {
  // `lazyMount` holds a page back until it is first chosen; `unmountOnExit` drops it, with its
  // state, when it is left, unless `keepPages` is set.
  return (
    <ArkTabs.Root
      className="kr-tabs"
      defaultValue={defaultValue ?? pages[0]?.value}
      onValueChange={({ value }) => onValueChange?.(value)}
      lazyMount
      unmountOnExit={!keepPages}
    >
      <ArkTabs.List className={classNames('kr-tab-list', listClassName)} aria-label={ariaLabel}>
        {pages.map(({ value, label }) => (
          <ArkTabs.Trigger key={value} value={value} className="kr-tab">
            {label}
          </ArkTabs.Trigger>
        ))}
      </ArkTabs.List>
      {pages.map(({ value, content }) => (
        <ArkTabs.Content key={value} value={value} className="kr-tab-page">
          {content}
        </ArkTabs.Content>
      ))}
    </ArkTabs.Root>
  )
}
