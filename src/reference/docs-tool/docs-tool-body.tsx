import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { useActiveSpec } from '../../workspace/active-document/active-spec'
import { Specleaf } from '..'

/** Reads the active document as documentation. */
export default function DocsToolBody() {
  const document = useActiveSpec((state) => state.document)
  const theme = useThemeStore((state) => state.currentTheme)
  return <Specleaf input={document} controlledTheme={theme} />
}
