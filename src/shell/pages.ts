import { lazy } from 'react'
import { prefetchDebugWorkbench } from '../debugger/prefetch-debug-workbench'

const loadStartPage = () => import('./start/start-page')
const loadQualityPage = () => import('../review/quality-page')
const loadWorkspacePage = () => import('../workspace')

export const StartPage = lazy(async () => ({ default: (await loadStartPage()).StartPage }))
export const QualityPage = lazy(async () => ({ default: (await loadQualityPage()).QualityPage }))
export const WorkspacePage = lazy(async () => ({ default: (await loadWorkspacePage()).WorkspacePage }))

/** The workspace page picks its tool by the path. */
export const workspacePaths = ['/spec', '/docs', '/test', '/mcp', '/mock', '/environment', '/models']

/** Fetches code ahead of its use. A failure shows when the page is opened. */
const fetchAhead = (load: () => Promise<unknown>) => void load().catch(() => {})

/** Fetches the page that the address names, while the settings are still being read. */
export function fetchFirstPage() {
  const path = location.hash.slice(1).split('?')[0]!
  if (path === '/test') fetchAhead(prefetchDebugWorkbench)
  fetchAhead(workspacePaths.includes(path) ? loadWorkspacePage : loadStartPage)
}

/** Most people go on to the workspace. */
export const fetchNextPage = () => fetchAhead(loadWorkspacePage)
