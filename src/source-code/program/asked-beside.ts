import { once } from './once'
import type { Input, Value } from './values'

/** What came with a request, by the error or the flag of Go beside it: `page, err := strconv.Atoi(c.Query("page"))`. */
export const askedBeside = once((): WeakMap<Value, Input> => new WeakMap<Value, Input>())
