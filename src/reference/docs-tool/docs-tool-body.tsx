import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { useActiveSpec } from '../../workspace/active-document/active-spec'
import { LocalizedSpecleaf } from '../../workspace/preview/localized-specleaf'

/** Reads the active document as documentation. */
export default function DocsToolBody() {
  const document = useActiveSpec((state) => state.document)
  const theme = useThemeStore((state) => state.currentTheme)
  return <LocalizedSpecleaf input={document} controlledTheme={theme} header={{ showThemeToggle: false }} />
}
