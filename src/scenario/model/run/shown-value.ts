import { clipped } from '../../../base/clipped'

export const shown = (value: unknown): string =>
  value === undefined ? 'nothing' : clipped(JSON.stringify(value), 200)
