import { type ComponentType, lazy, useState } from 'react'
import { prefetchDebugWorkbench } from '../debugger/prefetch-debug-workbench'
import { openSettings } from '../platform/open-settings'
import { SidebarFoot } from '../workspace/sidebar-foot'
import { toolPages } from '../workspace/tool-pages'

/**
 * A page whose code loads on demand. Code that has already arrived shows at once: behind a placeholder React would
 * hold the page back for a third of a second.
 */
function pageOf(load: () => Promise<ComponentType>) {
  let loaded: ComponentType | undefined
  const fetch = async () => {
    loaded = await load()
    return { default: loaded }
  }
  const Later = lazy(fetch)
  function Page() {
    const [Content] = useState(() => loaded ?? Later)
    return <Content />
  }
  return Object.assign(Page, { fetch })
}

export const QualityPage = pageOf(async () => {
  const { QualityPage } = await import('../review/quality-page')
  return () => <QualityPage foot={<SidebarFoot onSettings={openSettings} />} />
})
export const WorkspacePage = pageOf(
  async () => (await import('../workspace/page/workspace-page')).WorkspacePage,
)

/** The workspace page picks its tool by the path. */
export const workspacePaths = ['/spec', '/environment', ...toolPages.map(({ path }) => path)]

/** Fetches code ahead of its use. A failure shows when the page is opened. */
const fetchAhead = (load: () => Promise<unknown>) => load().catch(() => {})

/** Fetches the page that the address names, while the settings are still being read. */
export async function fetchFirstPage(): Promise<void> {
  const path = location.hash.slice(1).split('?')[0]!
  if (path === '/test') void fetchAhead(prefetchDebugWorkbench)
  if (workspacePaths.includes(path)) await fetchAhead(WorkspacePage.fetch)
}

/** Most people go on to the workspace. */
export const fetchNextPage = () => void fetchAhead(WorkspacePage.fetch)
