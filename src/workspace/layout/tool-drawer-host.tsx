import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation, useNavigate } from 'react-router'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { ToolPlaceholder } from '../../ui-kit/placeholders'
import { ToolDrawer } from '../../ui-kit/tool-drawer'
import { TOOL_DRAWER_ROUTES } from '../page/tool-drawer-routes'

/** The tools that lie over the workspace. Each stays as it was left until the workspace goes. */
export function ToolDrawerHost() {
  const { t } = useTranslation()
  const { pathname } = useLocation()
  const navigate = useNavigate()
  const [visited, setVisited] = useState<string[]>([])

  const current = TOOL_DRAWER_ROUTES.find(({ path }) => pathname.startsWith(path))?.path
  if (current && !visited.includes(current)) setVisited([...visited, current])

  return TOOL_DRAWER_ROUTES.filter(({ path }) => visited.includes(path)).map(({ path, titleKey, Body }) => (
    // What a mock server reports is of no use while nobody looks.
    <KeepAlive key={path} visible={path === current} suspendEffects={path === '/mock'}>
      <ToolDrawer
        open
        immediate
        hideHeader
        fill
        title={t(`shell.drawer.${titleKey}`)}
        onClose={() => void navigate('/spec')}
      >
        <ChunkErrorBoundary scope={`tool-drawer${path}`} loading={<ToolPlaceholder />}>
          <Body />
        </ChunkErrorBoundary>
      </ToolDrawer>
    </KeepAlive>
  ))
}
