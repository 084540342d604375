import type { PageSeal } from './page-seal'
import type { Services } from './services'

declare global {
  interface Window extends Partial<Services> {
    /** For what the page keeps; a browser tab without a host has none. */
    pageSeal?: PageSeal
  }
}
