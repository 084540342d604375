/*
 * Treats a value that will be there later as the value itself, so that a chain of calls is
 * followed like plain code. Each handler takes what the call stands on and its arguments, and
 * gives what the chain hands on: the same value, what a function makes of it, or either of two.
 * Errors leave this path and are collected in `tracer.thrown`. Outside Java the handlers give
 * `undefined`.
 */
import type { Call, Knowledge, Native } from '../../program/natives'
import { eitherOf, unknown, unset, type Value } from '../../program/values'
import { each } from '../../types/basics'

// Mutiny and Reactor hand on what will be there later: `cars.find(id).onItem().ifNotNull().transform(CarDto::new)`.

const inJava =
  (does: (call: Call) => Value | undefined): Native =>
  (call) =>
    call.module.language === 'java' ? does(call) : undefined

/** `replaceWith(car)`, `replaceWith(() -> car)` */
const given = ({ tracer, args: [one], module }: Call): Value =>
  one === undefined
    ? unknown
    : one.is === 'function' || (one.is === 'outside' && one.data === undefined)
      ? knownOr(tracer.call(one, [], module), one)
      : one

/** A value of a package may be no function at all. */
const knownOr = (made: Value, one: Value): Value =>
  made.is === 'unknown' && one.is === 'outside' ? one : made

/**
 * For steps that leave the value as it is; their arguments, such as a callback of `invoke`, are
 * not followed here.
 */
const same = inJava(({ self }) => self)
/**
 * In `cars.find(id).onItem().ifNotNull().transform(CarDto::new)`, the two steps between hand on
 * the car, and `CarDto::new` is called with it. Without an argument the value stays.
 */
const changed = inJava(({ self = unknown, args, tracer, module }) =>
  args[0] ? tracer.call(args[0], [self], module) : self,
)

export const laterValues: Knowledge['calls'] = {
  ...each(
    'any.onItem any.ifNotNull any.ifNull any.onFailure any.invoke any.emitOn any.runSubscriptionOn',
    same,
  ),
  ...each(
    'any.transform any.transformToUni any.chain any.mapNotNull any.concatMap any.flatMapMany any.flatMapSequential',
    changed,
  ),
  // `Mono.defer(() -> cars.find(id))`
  ...each(
    'Mono.defer Mono.deferContextual Mono.fromCallable Mono.fromSupplier Flux.defer CompletableFuture.supplyAsync',
    inJava(({ tracer, args, module }) => (args[0] ? tracer.call(args[0], [unknown], module) : undefined)),
  ),
  // `Mono.usingWhen(file, file -> cars.read(file), File::delete)`
  ...each(
    'Mono.using Mono.usingWhen Flux.using Flux.usingWhen',
    inJava(({ tracer, args: [from, use], module }) =>
      from && use ? tracer.call(use, [from], module) : undefined,
    ),
  ),
  // `Mono.error(new NotFound())`, `Uni.createFrom().failure(…)`: there is nothing but that.
  ...each(
    'Mono.error Flux.error Single.error CompletableFuture.failedFuture CompletableFuture.failedStage any.failure',
    inJava((call) => {
      // A supplier is called first, so `failure(() -> new NotFound())` notes the exception and not
      // the function.
      call.tracer.thrown.push(given(call))
      return unset
    }),
  ),
  ...each('any.replaceWith any.thenReturn', inJava(given)),
  // `check(order).then(orders.add(order))`
  ...each(
    'any.then any.thenMany',
    inJava(({ args }) => args[0]),
  ),
  ...each(
    'any.doOnEach any.doOnNext any.doOnSuccess any.doOnError any.doOnSubscribe any.doOnTerminate any.doFinally any.subscribeOn any.publishOn any.contextWrite any.onErrorMap any.checkpoint any.retry any.retryWhen any.cache any.delayUntil any.timeout any.filterWhen any.distinctUntilChanged any.log',
    same,
  ),
  ...each(
    'any.replaceIfNullWith any.continueWith any.recoverWithItem any.switchTo any.switchIfEmpty any.defaultIfEmpty',
    inJava((call) => eitherOf([call.self ?? unknown, given(call)])),
  ),
  'any.failWith': inJava((call) => {
    // Unlike `failure`, this keeps the value: after `ifNull().failWith(…)` a car that was found
    // still goes on, beside the noted error.
    call.tracer.thrown.push(given(call))
    return call.self
  }),
}
