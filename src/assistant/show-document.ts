import { goTo } from '../platform/navigation'
import { useViewModeStore } from '../platform/panels/view-mode-store'
import type { Stage } from './stage'

/** Brings the document to the front beside its conversation. */
export function showDocument(stage: Stage, viewMode: 'yaml' | 'visual'): void {
  useViewModeStore.getState().setViewMode(viewMode)
  stage.setState({ isOpen: true })
  goTo('/spec')
}
