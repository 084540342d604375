import { isRecord, listOf, recordOf, textOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { isSecretVariable } from '../../request/model/variables'
import { readVariables } from '../variables/serve-variables'

/** The values of the user's secret variables. What can't be read has come into no text, either. */
export async function secretVariables(folder: string): Promise<string[]> {
  const stored = tryJson((await readVariables(folder).catch(() => null)) ?? '')
  return listOf(recordOf(recordOf(stored).state).variables)
    .filter(isRecord)
    .filter(({ name, secret }) => isSecretVariable({ name: textOf(name), secret: secret === true }))
    .map(({ value }) => textOf(value))
    .filter(Boolean)
}
