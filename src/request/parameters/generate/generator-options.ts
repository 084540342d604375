import type { Faker } from '@faker-js/faker'

export interface ParameterGeneratorOptions {
  /** Picks any member of an "enum", not the first. */
  humanize: boolean
  useDefault: boolean
  seed: number
  maxArrayItems: number
  maxDepth: number
  strictSchemaValidation: boolean
  /** How often a value that does not fit is drawn again. */
  validationRetryCount: number
  /** In place of an English one made for each value. */
  fakeDataGenerator?: Faker
}

export const ParameterGeneratorDefaults: ParameterGeneratorOptions = {
  humanize: true,
  useDefault: true,
  seed: Date.now(),
  maxArrayItems: 3,
  maxDepth: 5,
  strictSchemaValidation: true,
  validationRetryCount: 5,
}

const limits = [
  ['maxArrayItems', 1, 1000],
  ['maxDepth', 1, 32],
  ['validationRetryCount', 0, 20],
] as const

export function checkedOptions(given: Partial<ParameterGeneratorOptions>): ParameterGeneratorOptions {
  const options = { ...ParameterGeneratorDefaults, ...given }
  for (const [key, least, most] of limits) {
    const value = options[key]
    if (!Number.isInteger(value) || value < least || value > most) {
      throw new RangeError(`Invalid generator option: ${key}`)
    }
  }
  return options
}
