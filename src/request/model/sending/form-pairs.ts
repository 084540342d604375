import type { FormFieldRow } from '../form-rows'

type FormPair = [key: string, value: string | { __file: string }]

/** A form as the host sends it: a file goes by its path. */
export function formPairs(rows: readonly FormFieldRow[], bodyType: string): FormPair[] {
  return rows.flatMap(({ key, value, file, files }): FormPair[] => {
    if (!file || bodyType !== 'multipart/form-data') return [[key, value]]
    const paths = files?.map(({ path }) => path) ?? [value]
    if (paths.length === 0 || paths.includes('')) throw new Error(`Select a file for ${key}.`)
    return paths.map((path) => [key, { __file: path }])
  })
}
