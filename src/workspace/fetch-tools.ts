import { TestDrawer } from '../debugger/lazy-test-drawer'
import { OpenApiSchemaEditor } from '../editor'
import { LocalizedSpecleaf } from '../reference/translated/localized-specleaf'
import { fetchWhileIdle } from '../ui-kit/lazy-view'
import { toolPages } from './tool-pages'

/** Whoever has begun to work goes on to the next tool soon, and should not have to wait for it. */
export const fetchTools = () =>
  fetchWhileIdle([
    LocalizedSpecleaf.fetch,
    TestDrawer.fetch,
    ...toolPages.flatMap(({ Body }) => Body?.fetch ?? []),
    OpenApiSchemaEditor.fetch,
  ])
