import { isRecord, listOf } from '../../../base/record'
import type { Expression, FunctionCode, Statement } from '../../code'
import { allOf, type Input, isKnown, membersOf, type Value } from '../../program/values'
import { callsIn } from '../../types/basics'

// What was sent may be changed before it is checked, by `prepareForValidation()` or by a handler:
// `$this->merge(['slug' => Str::slug($this->title)])`.

/** Fields that the rules ask for, and requests don't have to bring. */
export interface Prepared {
  /** The program puts them there itself, whatever was sent. */
  own: ReadonlySet<string>
  /** It has something for requests without them. */
  filled: ReadonlySet<string>
}

export const unprepared: Prepared = { own: new Set(), filled: new Set() }

/** Fields that handlers have filled before they check them; undefined where only the running program knows which. */
export const mergedInto = new WeakMap<Input, Set<string> | undefined>()

/** `$request->merge(['name' => $request->input('name', $order->name)])`: the stored one stands for one that wasn't sent. */
export function noteMerged(holder: Input, more: Value | undefined): void {
  const isTold = more?.is === 'object' && !more.open
  const before = mergedInto.has(holder) ? mergedInto.get(holder) : new Set<string>()
  const isSent = (one: Value) => one.is === 'input' && one.input !== holder
  const isUsual = (one: Value) =>
    isKnown(one) && !isSent(one) && !(one.is === 'constant' && one.value === null)
  const filled = [...membersOf(more)].flatMap(([name, value]) => {
    const all = allOf(value)
    return all.some(isSent) && all.some(isUsual) ? name : []
  })
  mergedInto.set(holder, isTold && before ? new Set([...before, ...filled]) : undefined)
}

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

/** `! isset($input['name'])`, `empty($input['name']) || $input['name'] == 'none'` */
function isMissing(test: Expression, name: string): boolean {
  if (test.is === 'choice') return test.holds === 'any' && test.of.some((one) => isMissing(one, name))
  const call = test.is === 'not' ? test.of : test
  if (call.is !== 'call' || (call.to.is !== 'name' && call.to.is !== 'member')) return false
  const asks = test.is === 'not' ? /^(?:isset|array_key_exists|has|filled)$/ : /^(?:empty|is_null|missing)$/
  return asks.test(call.to.name) && JSON.stringify(call.args).includes(`"${name}"`)
}

interface Written {
  name: string
  value: Expression
  /** Only where this holds. */
  when: Expression | undefined
}

/** `$input['name'] = …`, also within one test */
const writtenTo = (list: string, body: readonly Statement[], when?: Expression): Written[] =>
  body.flatMap((one) => {
    if (one.is === 'ways' && !when) return one.ways.flatMap((way) => writtenTo(list, way.body, way.when))
    if (one.is !== 'set' || one.to.is !== 'item' || one.to.at.is !== 'text') return []
    const isOfList = one.to.of.is === 'name' && one.to.of.name === list
    return isOfList ? [{ name: one.to.at.value, value: one.value, when }] : []
  })

export function preparedIn({ body }: FunctionCode): Prepared {
  const [own, filled] = [new Set<string>(), new Set<string>()]
  const source = JSON.stringify(body)
  for (const { name, args } of callsIn(body)) {
    const [first] = args
    // `$input = $this->all(); $input['user_id'] = $id; $this->replace($input)`
    if (/^(?:merge|replace)$/.test(name) && first?.value.is === 'name')
      for (const { name: key, value, when } of writtenTo(first.value.name, body)) {
        const isRead = source.split(`"${key}"`).length > 2
        if (when ? isMissing(when, key) && !isNothing(value) : isRead && hasUsual(value)) filled.add(key)
        else if (!when && !isRead) own.add(key)
      }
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
