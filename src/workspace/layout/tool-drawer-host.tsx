/*
 * Mounts a drawer for the tool the address points to and keeps it mounted after the user moves on.
 * `visited` grows by a tool when it is first opened and decides what is drawn, while the address
 * decides which drawer is visible. Closing a drawer only navigates to `/spec`; hiding it follows
 * from the new address.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation, useNavigate } from 'react-router'
import { DocumentBoundary } from '../../documents/active-document/document-boundary'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { ToolPlaceholder } from '../../ui-kit/placeholders'
import { ToolDrawer } from '../../ui-kit/tool-drawer'
import { toolPages } from '../tool-pages'

/** The tools that lie over the workspace. Each stays as it was left until the workspace goes. */
export function ToolDrawerHost() {
  const { t } = useTranslation()
  const { pathname } = useLocation()
  const navigate = useNavigate()
  const [visited, setVisited] = useState<string[]>([])

  // When no page with a `Body` matches, this is undefined and the mounted drawers are hidden.
  const current = toolPages.find(({ path, Body }) => Body && pathname.startsWith(path))?.path
  // Set while rendering, so React starts over with the new tool before it shows anything. The
  // check with `includes` ends the repetition.
  if (current && !visited.includes(current)) setVisited([...visited, current])

  return toolPages.map(
    ({ path, name, Body, restsWhileHidden }) =>
      Body &&
      visited.includes(path) && (
        <KeepAlive key={path} visible={path === current} suspendEffects={restsWhileHidden}>
          <ToolDrawer
            open
            immediate
            hideHeader
            fill
            title={t(`shell.drawer.${name}`)}
            onClose={() => void navigate('/spec')}
          >
            <DocumentBoundary scope={`tool-drawer${path}`} loading={<ToolPlaceholder />}>
              <Body />
            </DocumentBoundary>
          </ToolDrawer>
        </KeepAlive>
      ),
  )
}
