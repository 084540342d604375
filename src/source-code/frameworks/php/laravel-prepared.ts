import { isRecord, listOf } from '../../../base/record'
import type { FunctionCode } from '../../code'
import { callsIn } from '../../types/basics'

// `prepareForValidation()` changes what was sent before it is checked: `$this->merge(['slug' => Str::slug($this->title)])`.

/** Fields that the rules ask for, and requests don't have to bring. */
export interface Prepared {
  /** The program puts them there itself, whatever was sent. */
  own: ReadonlySet<string>
  /** It has something for requests without them. */
  filled: ReadonlySet<string>
}

export const unprepared: Prepared = { own: new Set(), filled: new Set() }

const isNothing = (one: unknown) =>
  /^\{"is":"(?:list","items":\[\]|object","entries":\[\]|constant","value":null|text","value":"")/.test(
    JSON.stringify(one),
  )

/** `$this->slug ?? $this->title`, `$this->boolean('is_open')`, but not `$this->ids ?? []`. */
function hasUsual(code: unknown): boolean {
  if (Array.isArray(code)) return code.some(hasUsual)
  if (!isRecord(code)) return false
  const isChoice = code.is === 'choice' && !isNothing(listOf(code.of).at(-1))
  const isFlag = typeof code.name === 'string' && /^(?:boolean|filled|has|integer|float)$/.test(code.name)
  return isChoice || isFlag || Object.values(code).some(hasUsual)
}

export function preparedIn({ body }: FunctionCode): Prepared {
  const [own, filled] = [new Set<string>(), new Set<string>()]
  const source = JSON.stringify(body)
  for (const { name, args } of callsIn(body)) {
    const [first] = args
    if (name !== 'merge' || first?.value.is !== 'object') continue
    for (const { key, value } of first.value.entries) {
      if (key?.is !== 'text') continue
      // Beside its key, the field itself is named where it is read.
      const isRead = source.split(`"${key.value}"`).length > 2
      if (!isRead) own.add(key.value)
      else if (hasUsual(value)) filled.add(key.value)
    }
  }
  return { own, filled }
}
