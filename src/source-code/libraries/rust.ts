/*
 * Tells what calls of Rust's standard library and of common crates give. Much of it is unwrapping:
 * locks, shared pointers and borrowed forms are taken for the value they hold, and an `Option` of
 * which only the type is known becomes an instance of that type through `insideOf`, which its
 * methods and its members share. Calls on lists and texts hand the value on, changed where the
 * outcome can be worked out. In `calls` an entry further down replaces an earlier one with the
 * same path, so their order counts.
 */
import { named } from '../code'
import { becomes, changedText, reduced } from '../program/builtins'
import { type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import {
  asText,
  decided,
  isKnown,
  list,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, format, integer, number, string } from '../types/basics'
import { asks, beginsWith } from './text-questions'

/**
 * Paths of types that do no more than wrap a value. Each gets a `.new` entry below that returns
 * its argument.
 */
const holders = [
  ...['Box', 'Arc', 'std.sync.Arc', 'std.rc.Rc', 'std.cell.RefCell'],
  ...['std', 'tokio', 'parking_lot'].flatMap((name) => {
    // `parking_lot` has its locks at the top of the crate, the others have them under `sync`:
    // `parking_lot.Mutex`, but `tokio.sync.Mutex`.
    const home = name === 'parking_lot' ? name : `${name}.sync`
    return [`${home}.Mutex`, `${home}.RwLock`]
  }),
]

/** `"//users".trim_start_matches('/')` takes away as many as there are. */
const withoutStart = (whole: string, part: string): string =>
  part && whole.startsWith(part) ? withoutStart(whole.slice(part.length), part) : whole
/**
 * Without the check for an empty part this would call itself without end, as every text ends with
 * an empty one. `users//` without `/` becomes `users/` and then `users`.
 */
const withoutEnd = (whole: string, part: string): string =>
  part && whole.endsWith(part) ? withoutEnd(whole.slice(0, -part.length), part) : whole

/** `find(id).await?.ok_or(Error::NotFound)?`: what is in there, where only its type is known. */
export const insideOf = (tracer: Tracing, value: Value | undefined): Value => {
  const one = oneOf(value)
  // Only an `Option` without data is opened, by its first type: `Option<Car>` gives an instance of
  // `Car`. Anything else is returned as it came, with all its alternatives and not just the one
  // looked at here.
  const [typed] = one.is === 'outside' && one.path === 'Option' && !one.data ? (one.types ?? []) : []
  return typed ? tracer.instance(typed) : (value ?? unknown)
}

/**
 * Serves `unwrap_or` and its kin as well, where the fallback in the arguments isn't looked at.
 */
const inside: Native = ({ tracer, self }) => insideOf(tracer, self)
/**
 * The function gets what is held, and its result is returned without an `Option` put around it.
 * That is why `map` and `and_then` can share this.
 */
const changed: Native = ({ tracer, self, args, module }) =>
  tracer.call(args[0] ?? unknown, [insideOf(tracer, self)], module)

/** `names.iter().flat_map(find)`, whose function may give nothing for some. */
const changedEach: Native = ({ tracer, self = unknown, args, module }) =>
  list(
    tracer.itemsOf(self).map((one) => insideOf(tracer, tracer.call(args[0] ?? unknown, [one], module))),
    true,
  )

/** `.collect::<Vec<Car>>()` */
const collected: Native = ({ tracer, self = unknown, types, module }) => {
  const [typed] = types
  // Items that were traced say more than `Vec<Car>` does, so the written type is used only if none
  // is known, which includes an empty list. The path `list.collect` isn't bound to a language,
  // hence the look at the module's.
  const isOpen = typed && module.language === 'rust' && !tracer.itemsOf(self).some(isKnown)
  return isOpen ? tracer.instance(typed) : self
}

export const rustLibrary: Knowledge = {
  calls: {
    ...each('Vec.new Vec.with_capacity Vec.from', () => list([], true)),
    'String.from': ({ args }) => args[0] ?? unknown,
    // `#[derive(Default)]`: what is put into it later stays there.
    'any.default': ({ self }) => {
      // Makes an object that carries its type, not an instance, so that it starts without members
      // and can take them on.
      if (self?.is === 'type')
        return { ...object([]), type: { type: named(self.code.name), module: self.module } }
      // The type from outside stays reachable as `self`, and the longer path lets other entries
      // answer calls on its default.
      return self?.is === 'outside' ? outside(`${self.path}.default()`, { self }) : unknown
    },
    ...methodsOf(['Option'], {
      ...each('unwrap expect unwrap_or unwrap_or_else unwrap_or_default cloned copied', inside),
      ...each('map and_then', changed),
    }),
    ...methodsOf(['list'], {
      ...each('flat_map filter_map', changedEach),
      ...each('collect try_collect', collected),
      ...each(
        'collect_vec rev take skip sorted sorted_by sorted_by_key dedup unique_by peekable as_slice',
        (({ self }) => self) as Native,
      ),
    }),
    // `db.run(move |connection| find(connection, id))` gives what its function does.
    ...each('any.run any.interact any.transaction actix_web.web.block tokio.task.spawn_blocking', ((call) => {
      // The function is called with an unknown value in place of the connection. Where the first
      // argument is no function, as in `server.run()`, this entry gives no answer.
      const [first] = call.args
      return first?.is === 'function' ? call.tracer.call(first, [unknown], call.module) : undefined
    }) as Native),
    // What is shared or locked is still the same thing.
    ...each(holders.map((name) => `${name}.new`).join(' '), (({ args }) => args[0] ?? unknown) as Native),
    ...each(
      'any.lock any.read any.write any.borrow any.borrow_mut',
      (({ self }) => self ?? unknown) as Native,
    ),
    ...each(
      'any.to_owned any.as_str any.fetch_all any.fetch_one any.fetch_optional any.get any.as_deref any.cloned any.copied',
      (({ self }) => self ?? unknown) as Native,
    ),
    // Where it is put says what it becomes.
    ...each('Into.into From.from', () => unknown),
    'any.into': ({ tracer, self = unknown }) => {
      // An instance of a class that the program defines may turn into another one here, so its
      // type is given up. Texts, inputs and the rest stay what they are.
      const one = oneOf(self)
      return one.is === 'instance' && tracer.meanings.of(one.typed).is === 'defined' ? unknown : self
    },
    // What a part of a body is taken for says what it is.
    ...methodsOf(['input'], {
      as_str: becomes(string),
      ...each('as_i64 as_u64', becomes(integer)),
      as_f64: becomes(number),
      as_bool: becomes(boolean),
      // The input itself is passed on, so what the function makes of it is learned about the same
      // part of the body.
      and_then: ({ tracer, self = unknown, args: [next = unknown], module }) =>
        tracer.call(next, [self], module),
      as_array: ({ self }) => {
        if (self?.is === 'input') self.input.any.isPart = true
        return self
      },
    }),
    ...methodsOf(['text'], {
      starts_with: beginsWith,
      ends_with: asks((whole, part) => whole.endsWith(part)),
      contains: asks((whole, part) => whole.includes(part)),
      // An empty text may be filled later, by code that isn't followed.
      is_empty: ({ self }) => (plainTextOf(self) ? decided(false) : shaped(boolean)),
      trim_start_matches: changedText((one, part = '') => withoutStart(one, part)),
      trim_end_matches: changedText((one, part = '') => withoutEnd(one, part)),
      trim_matches: changedText((one, part = '') => withoutEnd(withoutStart(one, part), part)),
      strip_prefix: changedText((one, part = '') => (one.startsWith(part) ? one.slice(part.length) : one)),
      strip_suffix: changedText((one, part = '') =>
        part && one.endsWith(part) ? one.slice(0, -part.length) : one,
      ),
    }),
    ...each('serde_json.to_string serde_json.to_string_pretty serde_json.to_vec serde_json.to_vec_pretty', (({
      args: [value = unknown],
    }) => asText(value)) as Native),
    'any.to_string': ({ self }) => (/^(?:text|input)$/.test(self?.is ?? '') ? self : shaped(string)),
    // `sqlx::query_as!(User, "…").fetch_all(…)` gives users.
    'query_as!': ({ args, tracer }) => {
      const [type] = args
      return type?.is === 'type'
        ? tracer.instance({ type: { is: 'named', name: type.code.name, of: [] }, module: type.module })
        : unknown
    },
    'any.fetch_all': ({ self }) => list([self ?? unknown], true),
    ...each('sqlx.query_as', (({ types, tracer }) => {
      // In `query_as::<_, Car>(…)` the first type is the database and the last one the row, so the
      // last is taken.
      const typed = types.at(-1)
      return typed ? tracer.instance(typed) : unknown
    }) as Native),
    ...each('Vec.new Vec.with_capacity std.vec.Vec.new', () => list([])),
    // `routers.into_iter().fold(Router::new(), Router::merge)`
    ...each('list.fold', ((call) => reduced({ ...call, args: call.args.toReversed() })) as Native),
    ...each('uuid.Uuid.new_v4 Uuid.new_v4', () => shaped(format('uuid'))),
    ...each('any.len', () => shaped(integer)),
    ...methodsOf(['std.env'], { var: ({ args }) => text(`\u0001${textOf(args[0]) ?? 'value'}\u0002`) }),
  },
  members: {
    'Option.*': (one, tracer, name) => {
      // A field is looked up on what the `Option` holds, in the module that its type belongs to.
      // If that is no instance, there is no answer.
      const held = insideOf(tracer, one)
      return held.is === 'instance' ? tracer.member(held, name, held.typed.module) : undefined
    },
  },
}
