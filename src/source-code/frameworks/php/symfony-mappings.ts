import { recordOf } from '../../../base/record'
import type { Mark } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { settingsIn } from './symfony-parameters'

// Files of settings say of properties what else stands above them, also of those in packages:
// `Shop\Model\Order: { attributes: { total: { groups: ['order:read'] } } }`

const isMapping = /\/serializ(?:er|ation)(?:\/.+)?\.ya?ml$/

const marks = { groups: 'Groups', serialized_name: 'SerializedName', ignore: 'Ignore' }

type Marked = ReadonlyMap<string, readonly Mark[]>

const markOf = (name: string, said: unknown): Mark => {
  const items = [said].flat().map((one) => ({ is: 'text', value: String(one) }) as const)
  return { name, args: [{ value: { is: 'list', items } }], line: 0 }
}

const mappings = once(({ program }: Tracing): ReadonlyMap<string, Marked> => {
  const files = [...program.settings].filter(([path]) => isMapping.test(path))
  const classes = files.flatMap(([, text]) => Object.entries(settingsIn(text)))
  return new Map(
    classes.map(([name, entry]) => [
      name.replace(/^\\/, ''),
      new Map(
        Object.entries(recordOf(recordOf(entry).attributes)).map(([property, said]) => [
          property,
          Object.entries(marks).flatMap(([key, mark]) => {
            const value = recordOf(said)[key]
            return value === undefined || value === false ? [] : markOf(mark, value)
          }),
        ]),
      ),
    ]),
  )
})

/** What such files say of the properties of a class, by their names. */
export const markedInFiles = (tracing: Tracing, name: string): Marked =>
  mappings(tracing).get(name.replace(/^\\/, '')) ?? new Map()
