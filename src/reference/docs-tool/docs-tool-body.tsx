import { useActiveSpec } from '../../documents/active-document/active-spec'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { LocalizedSpecleaf } from '../translated/localized-specleaf'

/** Reads the active document as documentation. */
export default function DocsToolBody() {
  const document = useActiveSpec((state) => state.document)
  const theme = useThemeStore((state) => state.currentTheme)
  return <LocalizedSpecleaf input={document} controlledTheme={theme} header={{ showThemeToggle: false }} />
}
