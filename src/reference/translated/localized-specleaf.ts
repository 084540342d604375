import { lazy } from 'react'

/** The reference viewer in the language of the interface. Its code loads on first use: give it a placeholder. */
export const LocalizedSpecleaf = lazy(() => import('./translated-specleaf'))
