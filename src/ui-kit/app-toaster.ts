import { createToaster } from '@ark-ui/react/toast'
import { newId } from '../base/id'

/** The one queue of notifications. */
export const appToaster = createToaster({
  placement: 'bottom-end',
  max: 3,
  duration: 15_000,
  pauseOnPageIdle: true,
  gap: 8,
  offsets: { top: '16px', right: '16px', bottom: '48px', left: '16px' },
})

/** Errors of one source share an `id`: a newer one takes the place of the one that still shows. */
export function showErrorToast(title: string, description?: string, id = newId()): void {
  // Later, because a component may call this while it renders.
  queueMicrotask(() => appToaster.create({ id, title, description, type: 'error', closable: true }))
}
