import { lazy } from 'react'

/** The bottom panel. */
export const MainTerminalComp = lazy(() => import('../../tools/main-terminal'))
