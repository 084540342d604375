/*
 * Sets a leading pane and the content side by side in an AdaptiveSplit, with a handle between
 * them. The two open flags choose the panel limits here and reach the styles as data attributes;
 * both panes are handed on either way.
 */
import type { ReactNode } from 'react'
import { AdaptiveSplit } from './adaptive-split'
import { SplitterHandle, SplitterPanel } from './splitter'
import type { PanelSizes } from './use-persisted-split'
import './workbench.css'

export interface WorkbenchProps {
  leading: ReactNode
  /** The content beside the leading pane. */
  children: ReactNode
  /** Whether the leading pane is shown. */
  open: boolean
  storageKey: string
  /** Names the handle between the panes. */
  label: string
  initialSizes?: PanelSizes
  minLeading?: `${number}px`
  maxLeading?: string
  /**
   * Counts only while the leading pane is open; otherwise the content's minimum is 0px.
   */
  minContent?: `${number}px`
  contentOpen?: boolean
}

export function Workbench({
  leading,
  children,
  open,
  storageKey,
  label,
  initialSizes = [30, 70],
  minLeading = '300px',
  maxLeading = '480px',
  minContent = '400px',
  contentOpen = true,
}: WorkbenchProps) {
  // With the content closed, the default limits of 300px and 480px give way to 0px and 100%, so
  // the leading pane can fill the whole width.
  const leadingLimits = contentOpen
    ? { minSize: minLeading, maxSize: maxLeading }
    : { minSize: '0px' as const, maxSize: '100%' }
  return (
    <div className="kr-workbench" data-open={open} data-content-open={contentOpen}>
      <AdaptiveSplit
        panels={[
          { id: 'leading', ...leadingLimits },
          { id: 'content', minSize: open ? minContent : '0px' },
        ]}
        defaultSizes={initialSizes}
        storageKey={storageKey}
      >
        <SplitterPanel id="leading" className="kr-workbench-leading">
          {leading}
        </SplitterPanel>
        <SplitterHandle id="leading:content" label={label} />
        <SplitterPanel id="content" className="kr-workbench-content">
          {children}
        </SplitterPanel>
      </AdaptiveSplit>
    </div>
  )
}
