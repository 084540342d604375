import { type Expression, type Pattern, variableOf } from '../code'
import type { Branches } from './branches'
import { isLast } from './expressions'
import type { Following } from './following'
import { notePut } from './last-put'
import { hasOwnNames, type Members } from './members'
import { addsTo } from './partly-known'
import { maybeThere, Shape } from './shape'
import { storedIn } from './stored'
import {
  allOf,
  eitherOf,
  hasHole,
  isKnown,
  isUndefined,
  keyOf,
  type Located,
  list,
  object,
  oneOf,
  plainTextOf,
  type Scope,
  type Typed,
  text,
  textOf,
  unknown,
  unset,
  type Value,
  wholesIn,
} from './values'

/** What a script has found for a request, it may change before it answers. */
export function isOfAnswer(tracer: Following, { module }: Scope): boolean {
  return /^(?:javascript|python)$/.test(module.language) && tracer.contract.isAnswering
}

/** Puts values into variables, members and items. */
export class Assignments {
  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
    private readonly branches: Branches,
  ) {}

  assign(to: Expression, value: Value, scope: Scope): void {
    if (to.is === 'typed') this.assign(to.of, value, scope)
    if (to.is === 'name') {
      const isLocal = scope.find(to.name) !== undefined
      const home = isLocal ? undefined : this.tracer.names.holding(scope.module, to.name)
      const owner = isLocal || !hasOwnNames(scope.module) ? undefined : scope.object
      if (home) home.scope.names.set(to.name, value)
      else if (owner?.is === 'object') owner.members.set(to.name, value)
      // On a branch that may not be taken, the variable may keep its value.
      else {
        const before = scope.find(to.name)
        // `query = result.data`: what was checked takes the place of what came.
        const isChecked = value.is === 'shaped' && before?.is === 'input' && before.input.isWhole
        const isSure = this.branches.ownDoubts === 0 || this.branches.way.names.has(to.name) || isChecked
        // `if name == "" { name = usual(user) }`: nobody needs to send it.
        if (!isSure && before?.is === 'input' && scope.module.language === 'go')
          before.input.required ??= false
        scope.set(to.name, isSure ? value : eitherOf([value, before]))
        this.branches.way.names.add(to.name)
      }
    }
    if (to.is !== 'member' && to.is !== 'item') return
    // `settings.mail = request.body`: the body will be read from there.
    if (scope.module.language === 'javascript' && !this.tracer.isStarting)
      for (const whole of wholesIn(value)) whole.isPassedOn ||= whole !== this.tracer.contract.header
    // `(file as Shown).url = …`
    const found = this.tracer.evaluate(to.of.is === 'typed' ? to.of.of : to.of, scope)
    const owner = oneOf(found)
    const at = to.is === 'member' ? text(to.name) : this.tracer.evaluate(to.at, scope)
    // `results[name] = result`, where only the running program knows the name
    const isAny = scope.module.language === 'javascript' && hasHole(textOf(at) ?? '')
    const isMapped = (scope.module.language === 'python' || isAny) && this.tracer.contract.isAnswering
    const name = isMapped ? plainTextOf(at) : (textOf(at) ?? (owner.is === 'object' ? keyOf(at) : undefined))
    // `$shop = []; $shop['name'] = 'Cars'`: lists and dictionaries of PHP begin alike.
    const isBegun = isFirst(to, scope)
    const isOwn = this.branches.ownDoubts === 0 || this.branches.way.made.has(owner)
    const isNew = isBegun || (owner.is === 'list' && owner.items.length === 0)
    if (isNew && scope.module.language === 'php' && name !== undefined && !/^\d+$/.test(name)) {
      const made = object([[name, value]])
      this.branches.way.put(made, name)
      if (isBegun || isOwn) this.branches.way.made.add(made)
      else made.optional = new Set([name])
      if (isBegun) this.branches.way.begun.add(made)
      this.assign(to.of, made, scope)
      return
    }
    if (scope.module.language === 'php' && to.is === 'item' && name === undefined) {
      if (this.#keyed(to, oneOf(at), owner, value, { isNew, isBegun }, scope)) return
    }
    // `$order->count = $request->input('count')`: it is what the model has there.
    const kept =
      value.is === 'input' &&
      name !== undefined &&
      (owner.is === 'object' ? (owner.type ?? owner.like) : true)
    if (kept && scope.module.language === 'php') {
      const column = oneOf(this.tracer.member(owner, name, scope.module))
      if (column.is === 'shaped') value.input.becomes(column.schema)
    }
    const isPython = scope.module.language === 'python'
    // The code that puts a program together may be followed again: all stays there.
    const isRemoved = isPython && value === unset
    if (isRemoved && (owner.is === 'list' || !this.tracer.contract.isAnswering)) return
    if (isPython && to.is === 'item' && !(name && owner.is === 'shaped' && isOfAnswer(this.tracer, scope)))
      addsTo(this.tracer, owner, name)
    // `order.name = data['name']`
    const held = owner.is === 'instance' ? owner.typed : owner.is === 'object' ? owner.type : undefined
    if (name && to.is === 'member' && scope.module.language === 'python')
      storedIn(this.tracer, held, name, value)
    // `request.body.owner = request.user.id`, but not `request.body.name = trimmed(request.body.name)`
    const isScript = scope.module.language === 'javascript'
    const hasItems = isPython || scope.module.language === 'php'
    const isOwnPart = owner.is === 'input' && name !== undefined && to.is === (hasItems ? 'item' : 'member')
    // `ctx.params.article = await find(ctx.params.slug)` is always one more.
    const isApart = isOwnPart && owner.input === this.tracer.contract.path
    const isWritten = (isScript || hasItems) && (this.branches.ownDoubts === 0 || isApart)
    if (isOwnPart && isWritten && !owner.input.members.has(name))
      owner.input.written.set(name, this.branches.ownDoubts === 0 ? value : unknown)
    if (isScript && owner.is === 'input' && name !== undefined && owner.input.members.has(name))
      owner.input.renewed.add(name)
    // `data = order_schema.dump(order); data['notes'] = notes`
    const written = isPython && to.is === 'item' && to.at.is === 'text' ? Shape.in(owner)?.schema : undefined
    if (written && name && isOfAnswer(this.tracer, scope)) {
      this.#replace(to.of, this.#rowWith({ is: 'shaped', schema: written }, name, value, scope), scope)
      return
    }
    if (owner.is === 'object') {
      if (name !== undefined && textOf(at) === undefined) {
        owner.keys ??= new Map()
        owner.keys.set(name, at)
      }
      if (name === undefined) notePut(owner, at, value)
      else this.branches.way.put(owner, name)
      if (this.branches.doubts > 0) this.members.doubt(owner, name)
      const isChange =
        owner.like !== undefined &&
        name !== undefined &&
        !owner.members.has(name) &&
        isOfAnswer(this.tracer, scope)
      if (name !== undefined && !isOwn && !owner.members.has(name) && !isChange) {
        owner.optional ??= new Set()
        owner.optional.add(name)
      } else if (name !== undefined && owner.optional?.delete(name) && !isOwn)
        this.branches.way.repeated.push([owner, name])
      const [whole] = allOf(value).flatMap((one) => (one.is === 'input' ? (one.input.holder ?? []) : []))
      if (name === undefined && whole)
        owner.like = [...(owner.like ?? []), { is: 'input', input: whole.copied() }]
      // `by_owner[car.owner_id] = car`
      else if (name === undefined && isMapped && owner.members.size === 0 && this.#isMap(owner.type))
        owner.each = eitherOf([value, owner.each])
      else if (name === undefined) owner.open = true
      else if (isChange && !isOwn) owner.members.set(name, this.#changedIn(owner, name, value, scope))
      else {
        if (isMapped && owner.each && owner.members.size === 0) owner.open = true
        // `New(w).WithStatus(201)`: both ways of saying so are as sure as each other.
        const isAlike = this.branches.doubts <= (this.branches.givenAt.get(owner) ?? -1)
        const isSure = this.branches.doubts === 0 || this.branches.way.made.has(owner) || isAlike
        owner.members.set(name, isSure ? value : eitherOf([value, owner.members.get(name)]))
        // The object may come from several branches: each possible one gets the member.
        for (const one of allOf(found))
          if (one.is === 'object' && !one.members.has(name)) one.members.set(name, value)
      }
    } else if (name && owner.is === 'instance' && scope.module.language === 'php' && to.is === 'member') {
      // `$order->total = …` of a model that has no such column; the class of the thing itself has a field for it.
      const before = this.tracer.member(owner, name, scope.module)
      const isHeld = isKnown(before) && before.is !== 'outside'
      if (!isHeld && this.tracer.contract.isAnswering)
        this.#replace(to.of, this.#rowWith(owner, name, value, scope), scope)
    } else if (
      name &&
      (isPython ? /^shaped$/ : /^(?:shaped|instance)$/).test(owner.is) &&
      // `$shown = $order->toArray(); $shown['total'] = 3;`
      (isOfAnswer(this.tracer, scope) || (to.is === 'item' && scope.module.language === 'php'))
    ) {
      // `for (const name in row) row[name] = Number(row[name])` says nothing of a single one.
      if (to.is === 'member' || to.at.is === 'text') {
        const row = this.#rowWith(owner, name, value, scope)
        const isOfEach = isScript && to.of.is === 'name' && scope.isGiven(to.of.name)
        if (isOfEach) this.tracer.contract.changed.set(owner, row)
        this.#replace(to.of, row, scope)
      }
    } else if (owner.is === 'type' && name) owner.statics.set(name, value)
    else if (owner.is === 'module' && name) {
      const home = owner.modules[0]?.scope.names
      // `if config.IsOpen { store.Clients = store.NewOpen() } else { store.Clients = store.NewGuarded() }`
      const isChosen = scope.module.language === 'go' && this.branches.ownDoubts > 0
      home?.set(name, isChosen ? eitherOf([value, home.get(name)]) : value)
    } else if (owner.is === 'list' && to.is === 'item') {
      // `guards := make([]Guard, len(all))` has nothing in it that says what it does.
      const isPlace = (one: Value) => one.is === 'instance' || (one.is === 'outside' && !one.args)
      if (value.is === 'function' && owner.open && owner.items.every(isPlace)) owner.items.length = 0
      // `handlers[handlers.length - 1] = caught(last)`
      if (isLast(to.at) && !owner.open) owner.items.pop()
      owner.items.push(value)
    } else if (name && /^(?:outside|function|list)$/.test(owner.is)) {
      if (owner.is === 'outside') {
        // `if is_new: response.status_code = 201` changes one that others may get as it was.
        const call = { ...this.tracer.callOf([value], scope.module), self: owner, data: { isSure: isOwn } }
        this.tracer.native(`${owner.path}.${name}=`, call)
        // `express.response.problem = function (error) { … }`
        this.tracer.native(`${owner.path}.*=`, { ...call, args: [value, text(name)] })
      }
      this.members.put(owner, name, value)
    }
  }

  bind(to: Pattern, value: Value, scope: Scope, set: (name: string, value: Value) => void): void {
    if (typeof to === 'string') {
      // `_` discards a value, but in scripts it is a name like any other.
      if (to && (to !== '_' || scope.module.language === 'javascript')) set(to, value)
    } else if ('items' in to) {
      const lists = allOf(value).flatMap((one) => (one.is === 'list' ? [one.items] : []))
      const items =
        lists.length > 1
          ? to.items.map((_, index) => eitherOf(lists.map((one) => one[index])))
          : this.tracer.itemsOf(value)
      const isOpen = oneOf(value).is === 'list' && (oneOf(value) as Located<'list'>).open
      // `guard, err := jwt.New(options)`
      const isCall = scope.module.language === 'go' && oneOf(value).is === 'outside'
      to.items.forEach((part, index) => {
        // A call of unknown results, `user, err := find(id)`: the value is the first of them.
        const rest = isOpen ? items[0] : undefined
        const isLast = to.rest && index === to.items.length - 1
        const found = isLast
          ? list(this.tracer.itemsOf(value).slice(index), isOpen)
          : index === 0 && (isCall || items.length === 0)
            ? (rest ?? value)
            : (items[index] ?? rest ?? unknown)
        if (part !== null) this.bind(part, found, scope, set)
      })
    } else {
      for (const { key: written, to: inner, value: usual } of to.fields) {
        const holder = variableOf(written)
        const said = holder && plainTextOf(this.tracer.evaluate({ is: 'name', name: holder }, scope))
        const key = said || written
        let found = this.tracer.member(value, key, scope.module)
        if (usual) {
          const other = this.tracer.evaluate(usual, scope)
          // Its type may name properties that were not passed: `options: { method?: 'put' }`.
          if (isLeftOut(value, key) || isNowhere(found)) found = other
          else if (found.is === 'input') {
            // `{ id = null }` is no value to go on with.
            if (other.is !== 'constant' || other.value !== null) found.input.required ??= false
            found.input.resembles(other)
          }
          // `const { PREFIX = '/api' } = process.env`
          else if (found.is === 'outside' && found.data === undefined) found = eitherOf([found, other])
          else found = isKnown(found) ? found : other
        }
        this.bind(inner, found, scope, set)
      }
      if (to.rest)
        set(
          to.rest,
          withoutMembers(
            value,
            to.fields.map(({ key }) => key),
          ),
        )
    }
  }

  /**
   * PHP: `$days[$date] = 0`, where only the running program knows the keys: all hold the like. With a counter for its
   * key, it is a list.
   */
  #keyed(
    to: Extract<Expression, { is: 'item' }>,
    at: Value,
    owner: Value,
    value: Value,
    { isNew, isBegun }: { isNew: boolean; isBegun: boolean },
    scope: Scope,
  ): boolean {
    const isCounter = to.at.is === 'name' && /^(?:i|j|n|idx|index|count(?:er)?)$/i.test(to.at.name)
    // `$all[] = $one`
    if (to.at.is === 'other' || isCounter || at.is === 'constant') return false
    const isText = at.is === 'text' || (at.is === 'shaped' && at.schema.type === 'string')
    if (isNew) {
      const made: Value = { ...object([]), each: value }
      if (isBegun) this.branches.way.begun.add(made)
      this.branches.way.made.add(made)
      // `foreach ($rows as $key => $row) { $all[$key] = … }` may go through a list.
      const isMap = isText || to.at.is !== 'name'
      this.assign(to.of, isMap ? made : eitherOf([list([value], true), made]), scope)
      return true
    }
    // What isn't known of one of them isn't known of any.
    if (owner.is === 'list') return owner.items.some((one) => !isKnown(one))
    if (owner.is !== 'object' || owner.members.size > 0 || owner.like) return false
    if (!owner.each || isKnown(owner.each))
      owner.each = isKnown(value) ? eitherOf([owner.each, value]) : value
    return true
  }

  /** `user.isNew = true`, `delete user.password`: from here on, that one has it, or has it no more. */
  #rowWith(row: Value, name: string, value: Value, scope: Scope): Value {
    const member = this.branches.ownDoubts > 0 ? this.#changedIn(row, name, value, scope) : value
    return { is: 'object', members: new Map([[name, member]]), like: [row] }
  }

  /** On a branch that may not be taken, it may keep what it had there. */
  #changedIn(row: Value, name: string, value: Value, { module }: Scope): Value {
    const before = this.tracer.member(row, name, module)
    if (value === unset) return maybeThere(before)
    return isUndefined(before) || !isKnown(before) ? maybeThere(value) : eitherOf([value, before])
  }

  /** Puts something else where a changed row came from: `files[i].url = …`, `folder.files[i].url = …` */
  #replace(place: Expression, value: Value, scope: Scope): void {
    if (place.is === 'typed') this.#replace(place.of, value, scope)
    else if (place.is === 'name' && place.name !== 'this') scope.set(place.name, value)
    else if (place.is === 'member') this.assign(place, value, scope)
    else if (place.is === 'item') {
      const before = oneOf(this.tracer.evaluate(place, scope))
      this.replaceIn(place.of, new Map([[before, value]]), scope)
    }
  }

  replaceIn(place: Expression, changed: ReadonlyMap<Value, Value>, scope: Scope): void {
    const all = oneOf(this.tracer.evaluate(place, scope))
    // Of a row's own list, only its schema is known: `for (const file of folder.files) delete file.password`
    const isOfRow = all.is === 'shaped' && all.schema.type === 'array'
    if (isOfRow) this.#replace(place, list([...changed.values()], true), scope)
    if (all.is === 'list' && all.items.some((one) => changed.has(one)))
      this.#replace(place, { ...all, items: all.items.map((one) => changed.get(one) ?? one) }, scope)
  }

  /** Whether an object may have members of any names: it has no type, or one such as `Record<string, User>`. */
  #isMap(typed: Typed | undefined): boolean {
    const meaning = typed && this.tracer.meanings.of(typed)
    return !meaning || (meaning.is === 'form' && meaning.type.is === 'map')
  }
}

/** `$answer['status'] = 'ok'`, where nothing has been put into `$answer` before. */
const isFirst = (to: Expression, scope: Scope): boolean =>
  to.is === 'item' &&
  to.of.is === 'name' &&
  !/^(?:_|this$|GLOBALS$)/.test(to.of.name) &&
  scope.find(to.of.name) === undefined

/** `const { password, ...rest } = user` */
function withoutMembers(value: Value, names: readonly string[]): Value {
  const one = oneOf(value)
  if (!/^(?:object|instance|shaped)$/.test(one.is)) return value
  return { is: 'object', members: new Map(names.map((name) => [name, unset])), like: [one] }
}

/** A value that is surely missing. */
const isNowhere = (value: Value): boolean =>
  value.is === 'constant' && value.value === null && value.isSure === true

export const isLeftOut = (value: Value, name: string): boolean =>
  value.is === 'object' && !value.open && !value.like && !value.each && !value.members.has(name)
