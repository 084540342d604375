/**
 * Every place in a query has a text of its own: "user#1" for a field of the root, "user#1.posts" for one below it,
 * "user#1.posts:first" for an argument, "user#1:where.name" and "user#1:ids@it3" for what is in one, and
 * "user#1.node|User" for the fields that only one type has.
 */
export type QueryPath = string

export const fieldPath = (parent: QueryPath, name: string): QueryPath => `${parent}.${name}`
export const argumentPath = (field: QueryPath, name: string): QueryPath => `${field}:${name}`
export const listItemPath = (list: QueryPath, id: string): QueryPath => `${list}@${id}`
export const fragmentPath = (field: QueryPath, typeName: string): QueryPath => `${field}|${typeName}`

/** Empty for a field of the root. */
export const parentFieldPath = (path: QueryPath): QueryPath =>
  path.slice(0, Math.max(path.lastIndexOf('.'), 0))

/** Whether a place is this one, or somewhere in it. */
export const isUnderPath = (path: QueryPath, above: QueryPath): boolean =>
  path.startsWith(above) && (path.length === above.length || '.:|@'.includes(path[above.length]!))
