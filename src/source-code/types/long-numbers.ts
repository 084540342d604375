import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { scriptsOf } from './fetched-rows'

/** `new DataSource({ parseInt8: true })` and `pg.defaults.parseInt8 = true` hold for the whole program. */
const parses = /\bparseInt8['"]?\s*[:=]\s*true\b/

/** Whether a script gets the long integers of its database as numbers, and not as texts. */
export const readsLongNumbers = once(({ program }: Tracing): boolean =>
  scriptsOf(program).some((source) => parses.test(source)),
)
