import { lazyView } from '../../ui-kit/lazy-view'

/** The reference viewer in the language of the interface. Its code loads on first use: give it a placeholder. */
export const LocalizedSpecleaf = lazyView(() => import('./translated-specleaf'))
