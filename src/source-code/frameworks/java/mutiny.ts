/*
 * Follows Java reactive chains by treating a pipeline as the plain value it will carry. Each entry
 * maps a method name to a function that yields the value after that step: the receiver itself,
 * what a callback makes of it, or either of two outcomes. All entries go through `inJava`, so
 * calls in other languages get undefined here.
 */
import type { Call, Knowledge, Native } from '../../program/natives'
import { eitherOf, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'

// Mutiny hands on what will be there later: `cars.find(id).onItem().ifNotNull().transform(CarDto::new)`.

const inJava =
  (does: (call: Call) => Value | undefined): Native =>
  (call) =>
    call.module.language === 'java' ? does(call) : undefined

/** `replaceWith(car)`, `replaceWith(() -> car)` */
const given = ({ tracer, args: [one], module }: Call): Value =>
  one === undefined
    ? unknown
    : one.is === 'function' || one.is === 'outside'
      ? knownOr(tracer.call(one, [], module), one)
      : one

/** A value of a package may be no function at all. */
const knownOr = (made: Value, one: Value): Value =>
  made.is === 'unknown' && one.is === 'outside' ? one : made

const same = inJava(({ self }) => self)
const changed = inJava(({ self = unknown, args, tracer, module }) =>
  args[0] ? tracer.call(args[0], [self], module) : self,
)

export const mutiny: Knowledge['calls'] = {
  ...each(
    'any.onItem any.ifNotNull any.ifNull any.onFailure any.invoke any.emitOn any.runSubscriptionOn',
    same,
  ),
  ...each('any.transform any.transformToUni any.chain', changed),
  'any.replaceWith': inJava(given),
  ...each(
    'any.replaceIfNullWith any.continueWith any.recoverWithItem any.switchTo',
    inJava((call) => eitherOf([call.self ?? unknown, given(call)])),
  ),
  'any.failWith': inJava((call) => {
    // The failure is recorded as thrown, while the receiver is still handed back so that later
    // steps keep a value.
    call.tracer.thrown.push(given(call))
    return call.self
  }),
}
