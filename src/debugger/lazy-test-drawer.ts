/*
 * Defers loading the test drawer's module behind a dynamic import.
 */
import { lazyView } from '../ui-kit/lazy-view'

export const TestDrawer = lazyView(() => import('./workbench/test-drawer'))
