import { eitherOf, membersOf, type Value } from './values'

const statusIn = (one: Value): number | undefined => {
  const members = membersOf(one)
  const said = members.get('status') ?? members.get('statusCode')
  const status = said?.is === 'constant' ? Number(said.value) : 0
  return status >= 200 && status < 600 ? status : undefined
}

/** What a function gives, apart for each status to answer with: `{ status: 404, error }`, `{ status: 200, order }`. */
export function byStatus(value: Value): Value[] {
  if (value.is !== 'either') return []
  const groups = new Map<number | undefined, Value[]>()
  for (const one of value.of) {
    const status = statusIn(one)
    groups.set(status, [...(groups.get(status) ?? []), one])
  }
  return [...groups.values()].map(eitherOf)
}
