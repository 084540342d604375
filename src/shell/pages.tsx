import { TestDrawer } from '../debugger/lazy-test-drawer'
import { openSettings } from '../platform/open-settings'
import { lazyView } from '../ui-kit/lazy-view'
import { SidebarFoot } from '../workspace/sidebar-foot'
import { toolPages } from '../workspace/tool-pages'

export const QualityPage = lazyView(async () => {
  const { QualityPage } = await import('../review/quality-page')
  return { default: () => <QualityPage foot={<SidebarFoot onSettings={openSettings} />} /> }
})
export const WorkspacePage = lazyView(async () => {
  const { WorkspacePage } = await import('../workspace/page/workspace-page')
  return { default: WorkspacePage }
})

/** The workspace page picks its tool by the path. */
export const workspacePaths = ['/spec', '/environment', ...toolPages.map(({ path }) => path)]

/** Fetches code ahead of its use. A failure shows when the page is opened. */
const fetchAhead = (load: () => Promise<unknown>) => load().catch(() => {})

/** Fetches the page that the address names, while the settings are still being read. */
export async function fetchFirstPage(): Promise<void> {
  const path = location.hash.slice(1).split('?')[0]!
  if (path === '/test') void fetchAhead(TestDrawer.fetch)
  if (workspacePaths.includes(path)) await fetchAhead(WorkspacePage.fetch)
}

/** Most people go on to the workspace. */
export const fetchNextPage = () => void fetchAhead(WorkspacePage.fetch)
