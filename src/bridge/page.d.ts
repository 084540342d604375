import type { Services } from './services'

declare global {
  interface Window extends Partial<Services> {}
}
