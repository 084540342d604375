/*
 * Turns annotations that ask for settings into the values that the code will see. A single field
 * or parameter gets its text, flag or list from one setting, with placeholders filled in first. A
 * class with a prefix is constructed once per tracer, and its members are then overwritten in
 * place, going down into nested classes. What the settings don't tell keeps its usual value or
 * stays unknown.
 */
import type { Type } from '../../code'
import type { Given, Knowledge, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { decided, hasHole, type Located, list, type Module, text, type Value } from '../../program/values'
import { Marks } from '../marks'
import { settingNamed, withSettings } from './settings'

// What the settings of a program fill in, where its code asks for them.

const deepest = 4

/** `String[] openUrls`, `List<String> openUrls` */
const isList = (type: Type | undefined): boolean =>
  type?.is === 'list' || (type?.is === 'named' && /^(?:List|Set|Collection)$/.test(type.name))

/** What a setting says, as something of a declared type holds it. */
function valueSaid(said: string, type: Type | undefined): Value {
  if (isList(type)) {
    // Items with a hole are dropped and the rest kept, trimmed: `/login, /open` gives `/login` and
    // `/open`.
    const items = said.split(',').filter((one) => !hasHole(one))
    return list(items.map((one) => text(one.trim())))
  }
  // Only a declared boolean becomes a flag; a number stays text.
  const isFlag = type?.is === 'named' && /^[bB]oolean$/.test(type.name) && /^(?:true|false)$/i.test(said)
  return isFlag ? decided(/^true$/i.test(said)) : text(said)
}

/** `@Value("${api.base:/api}") String base` */
const filledIn: Given = (mark, tracer, module, declared, type) => {
  // Of a type it says something else: that it never changes.
  const said = type ? undefined : new Marks(tracer, module).text(mark, 'value')
  if (!said?.includes('${')) return undefined
  // `#{'${open.urls}'.split(',')}`
  const [, split] = /^#\{\s*'(.*)'\.split\(\s*'\s*,\s*'\s*\)\s*\}$/.exec(said) ?? []
  // For the split form only the quoted part is filled in, here `${open.urls}`, and the declared
  // list type then does the splitting.
  const whole = withSettings(tracer.program, split ?? said, module.path)
  // Of a list that is out of sight nothing is known.
  return hasHole(whole) && isList(declared) ? undefined : valueSaid(whole, declared)
}

/** `@ConfigProperty(name = "api.base", defaultValue = "/api") String base` */
const propertyOf: Given = (mark, tracer, module, declared) => {
  const marks = new Marks(tracer, module)
  const name = marks.text(mark, 'name')
  const usual = marks.named(mark, 'defaultValue')
  const said = name === undefined ? undefined : settingNamed(tracer.program, name, module.path)
  // The default counts only if the setting is absent, and is handed on as the annotation has it.
  return said === undefined ? usual : valueSaid(withSettings(tracer.program, said, module.path), declared)
}

const settingsMade = once((): Map<unknown, Value> => new Map())

/** `@ConfigurationProperties("shop.web") class WebProperties`: the usual values, and what the settings say instead. */
const configured: Given = (mark, tracer, module, _, type) => {
  if (!type) return undefined
  const made = settingsMade(tracer)
  const known = made.get(type.code)
  if (known) return known
  const start = new Marks(tracer, module).text(mark, 'prefix', 'value') ?? ''
  const value = tracer.call(type, [], module)
  // Kept before filling, so that a request for the same class meanwhile gets this object; `fill`
  // changes it in place, so later callers see the settings too.
  made.set(type.code, value)
  if (value.is === 'object') fill(value, type, start, tracer, 0)
  return value
}

/**
 * Names grow with the nesting: under `shop.web`, the field `origins` of a field `cors` is looked
 * up as `shop.web.cors.origins`.
 */
function fill(
  owner: Located<'object'>,
  { code, module }: { code: Located<'type'>['code']; module: Module },
  start: string,
  tracer: Tracing,
  depth: number,
): void {
  for (const field of code.fields) {
    if (field.fixed) continue
    const name = start ? `${start}.${field.name}` : field.name
    const said = settingNamed(tracer.program, name, module.path)
    const whole = said === undefined ? undefined : withSettings(tracer.program, said, module.path)
    // A list may have holes, since `valueSaid` leaves those items out; any other value with a hole
    // is not written, and the usual one stays.
    if (whole !== undefined && (isList(field.type) || !hasHole(whole))) {
      owner.members.set(field.name, valueSaid(whole, field.type))
      continue
    }
    const meaning = field.type && tracer.meanings.of({ type: field.type, module })
    // The limit on depth also ends classes that contain themselves.
    if (meaning?.is !== 'defined' || meaning.code.sort !== 'class' || depth === deepest) continue
    const type: Located<'type'> = {
      is: 'type',
      code: meaning.code,
      module: meaning.module,
      statics: new Map(),
    }
    // An object that the constructor has put there is filled further, which keeps its own usual
    // values; only a missing member is made anew.
    const inner = owner.members.get(field.name) ?? tracer.call(type, [], module)
    owner.members.set(field.name, inner)
    if (inner.is === 'object') fill(inner, meaning, name, tracer, depth + 1)
  }
}

export const settingsGiven: Knowledge['given'] = {
  Value: filledIn,
  ConfigProperty: propertyOf,
  Property: propertyOf,
  ConfigurationProperties: configured,
}
