import { createToaster } from '@ark-ui/react/toast'
import { newId } from '../base/id'

const toaster = createToaster({
  placement: 'bottom-end',
  max: 3,
  duration: 15_000,
  pauseOnPageIdle: true,
  gap: 8,
  offsets: { top: '16px', right: '16px', bottom: '48px', left: '16px' },
})

/** A word that all went well is read at a glance, and lies over somebody's work until it goes. */
const glanceMs = 6000
type Options = Parameters<typeof toaster.create>[0]
const asLongAsRead = (toast: Options): Options =>
  toast.type === 'error' || toast.action || toast.description ? toast : { duration: glanceMs, ...toast }

/** One that is fading away has a message of the library's own. */
const isShown = (id: string) =>
  toaster.getVisibleToasts().some((toast) => toast.id === id && !('message' in toast))

/** The latest of each source. */
const latest = new Map<string, string>()

/** The one queue of notifications. */
export const appToaster: typeof toaster = {
  ...toaster,
  create({ id: source, ...options }) {
    const toast = asLongAsRead(options)
    if (source === undefined) return toaster.create(toast)
    const last = latest.get(source)
    // What fades away would take the new text along.
    const id = last !== undefined && isShown(last) ? last : newId()
    latest.set(source, id)
    return toaster.create({ ...toast, id })
  },
}

/** Errors of one source share an `id`: a newer one takes the place of the one that still shows. */
export function showErrorToast(title: string, description?: string, id?: string): void {
  // Later, because a component may call this while it renders.
  queueMicrotask(() => appToaster.create({ id, title, description, type: 'error', closable: true }))
}
