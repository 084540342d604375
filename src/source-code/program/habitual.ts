import type { FunctionCode } from '../code'
import type { Call } from './natives'
import type { Input, Located, Value } from './values'

// Helpers of large programs are called by hundreds of handlers, each time with something else, and mostly come to the
// same: whatever a command is, logging it gives a result, or throws one of a few errors.

/** So many calls one after the other brought nothing new: another one won't, either. */
const enough = 12
/** How deep inputs are looked for in what a function is handed. */
const deepest = 3

interface Habit {
  value: Value
  /** All errors that it has thrown, by the names of their types. */
  thrown: ReadonlyMap<string, Value>
  /** It hands what a request brings to code that isn't here. */
  passesOn: boolean
  /** How many calls have brought nothing new. */
  times: number
}

const typeOf = (value: Value): string => {
  const type =
    value.is === 'instance' ? value.typed.type : value.is === 'object' ? value.type?.type : undefined
  return type?.is === 'named' ? type.name : value.is === 'outside' ? value.path : value.is
}

/** `Car find(long id)` gives a car, whatever is sought; `T find(Class<T> type)` may give anything. */
const givesItsType = ({ returns }: FunctionCode, value: Value): boolean =>
  returns?.is === 'named' &&
  returns.of.length === 0 &&
  (value.is === 'instance' ? typeOf(value) === returns.name : value.is === 'constant' && value.value === null)

function* inputsIn(value: Value | undefined, depth = 0): Generator<Input> {
  if (value?.is === 'input') yield value.input
  if (value?.is !== 'object' || depth > deepest) return
  for (const one of value.members.values()) yield* inputsIn(one, depth + 1)
}

const inputsOf = ({ self }: Located<'function'>, { args }: Call): Input[] =>
  [self, ...args].flatMap((one) => [...inputsIn(one)])

/** How much the code has said of them so far. */
const saidOf = (inputs: readonly Input[]): string =>
  inputs.map(({ members, item, schema, typed }) => [members.size, !item, !schema, !typed].join()).join()

export class Habitual {
  readonly #habits = new WeakMap<FunctionCode, Habit>()

  find(to: Located<'function'>, call: Call): Pick<Habit, 'value' | 'thrown'> | undefined {
    const habit = this.#habits.get(to.code)
    if (!habit || habit.times < enough) return undefined
    if (habit.passesOn) for (const input of inputsOf(to, call)) input.isPassedOn = true
    return habit
  }

  /** Looks at what a function is handed; the result is to be told what it has come to. */
  watch(
    to: Located<'function'>,
    call: Call,
  ): (value: Value, thrown: readonly Value[], isQuiet: boolean) => void {
    const inputs = inputsOf(to, call)
    const said = saidOf(inputs)
    return (value, thrown, isQuiet) => {
      const before = this.#habits.get(to.code)
      const errors = new Map([...thrown.map((one) => [typeOf(one), one] as const), ...(before?.thrown ?? [])])
      const isUsual =
        isQuiet &&
        givesItsType(to.code, value) &&
        said === saidOf(inputs) &&
        errors.size === before?.thrown.size &&
        value.is === before.value.is
      this.#habits.set(to.code, {
        value,
        thrown: errors,
        passesOn: before?.passesOn === true || inputs.some(({ isPassedOn }) => isPassedOn),
        times: isUsual ? before.times + 1 : 0,
      })
    }
  }
}
