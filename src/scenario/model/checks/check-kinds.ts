import { bodyContains } from './body-contains'
import { bodyEquals } from './body-equals'
import type { CheckKind } from './check-kind'
import { header } from './header'
import { jsonPath } from './json-path'
import { responseTime } from './response-time'
import { status } from './status'

/** Whoever reads, runs, shows or describes a check does it with this table. */
export const checkKinds = { status, header, bodyContains, bodyEquals, jsonPath, responseTime }

type Kinds = typeof checkKinds

/** What must hold for an answer: the name of a kind, and what that compares with. */
export type Check = {
  [Kind in keyof Kinds]: Kinds[Kind] extends CheckKind<infer Operands> ? { assert: Kind } & Operands : never
}[keyof Kinds]

export const kindOf = ({ assert }: Check): CheckKind<Check> =>
  checkKinds[assert] as unknown as CheckKind<Check>

export const isCheckKind = (name: unknown): name is keyof Kinds =>
  typeof name === 'string' && Object.hasOwn(checkKinds, name)
