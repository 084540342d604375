/*
 * Puts the bottom panel under the work area and remembers how the two share the height. The bottom
 * panel store says whether the panel is collapsed, and that is turned into sizes for
 * `ResizableSplit`. The end of a drag leads one of two ways: a tiny share closes the panel through
 * the store, a larger one is remembered. Closing therefore leaves the remembered share alone, and
 * the next opening returns to it.
 */
import { lazy, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { layoutSplitKeys } from '../../ui-kit/layout-split-keys'
import { TerminalPlaceholder } from '../../ui-kit/placeholders'
import { SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { type PanelSizes, usePersistedSplit } from '../../ui-kit/use-persisted-split'
import { ResizableSplit } from './resizable-split'

/**
 * The import starts when the component is first rendered; until it arrives, the boundary is given
 * a placeholder to show.
 */
const MainTerminalComp = lazy(() => import('../../tools/main-terminal'))

const { storageKey, defaultSizes } = layoutSplitKeys.terminal
const closed: PanelSizes = [100, 0]
/** Where no other size is remembered. */
const open: PanelSizes = [72, 28]
/** In percent: a lower panel can't be read, so a drag that ends there closes it. */
const leastShare = 5

/** The work area, with the bottom panel under it. The panel lives on while it is closed. */
export function TerminalSplit({ children }: { children: ReactNode }) {
  const { t } = useTranslation()
  const isCollapsed = useBottomPanelStore((state) => state.isCollapsed)
  const setCollapsed = useBottomPanelStore((state) => state.setCollapsed)
  const split = usePersistedSplit(storageKey, defaultSizes)
  // A remembered share too small to read gives way to `open`: [97, 3] becomes [72, 28], while [80,
  // 20] is kept.
  const openSizes = split.sizes[1] > leastShare ? split.sizes : open

  return (
    <ResizableSplit
      orientation="vertical"
      panels={[
        { id: 'body', minSize: 20 },
        { id: 'terminal', collapsible: true, collapsedSize: 0 },
      ]}
      size={isCollapsed ? closed : openSizes}
      defaultSizes={open}
      onResizeEnd={(size) => {
        // The limit itself still closes: [95, 5] collapses the panel and isn't remembered, [94, 6]
        // is.
        if (size[1] <= leastShare) setCollapsed(true)
        else split.handleResizeEnd({ size })
      }}
    >
      <SplitterPanel id="body">{children}</SplitterPanel>
      {!isCollapsed && <SplitterHandle id="body:terminal" label={t('baseUi.resizePanels')} />}
      <SplitterPanel id="terminal">
        <KeepAlive visible={!isCollapsed}>
          <ChunkErrorBoundary scope="terminal" loading={<TerminalPlaceholder />}>
            <MainTerminalComp />
          </ChunkErrorBoundary>
        </KeepAlive>
      </SplitterPanel>
    </ResizableSplit>
  )
}
