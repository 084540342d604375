/*
 * Checks the place a path leads to in the response body: that a value is there, that none is, or
 * that it equals a written one. The operands kept by read decide which, compare looks the value
 * up, and isSame goes through arrays and objects member by member for equality. Throughout,
 * undefined means that nothing was found, so a null in the answer counts as a value.
 */
import { fillBraces, fillTexts, onlyNameInBraces, type ValueFor } from '../../../base/names-in-braces'
import { isRecord } from '../../../base/record'
import { readText } from '../../../openapi/navigation/read-members'
import { bodyOf } from '../run/answer'
import { valueAtJsonPath } from '../run/json-path'
import { shown } from '../run/shown-value'
import { writtenValue } from '../written-value'
import type { CheckKind } from './check-kind'

export const jsonPath: CheckKind<{ path: string; equals?: unknown; exists?: boolean }> = {
  read({ path: given, equals, exists }) {
    const path = readText(given)
    if (!path) return undefined
    const expectsValue = equals !== undefined
    // A path alone gets exists: true. With equals: 5 alone, exists stays out, and equals: null is
    // a value to compare with. Anything but false in exists is read as true.
    return {
      path,
      ...(expectsValue && { equals }),
      ...((exists !== undefined || !expectsValue) && { exists: exists !== false }),
    }
  },
  compare({ path, equals, exists }, { response }, valueFor) {
    const place = fillBraces(path, valueFor)
    const actual = valueAtJsonPath(bodyOf(response), place)
    const isThere = actual !== undefined
    // Presence alone is judged without "equals", with exists: false even if "equals" is given, and
    // where a value that had to exist is absent.
    if (equals === undefined || exists === false || (exists && !isThere)) {
      const expected = exists ?? true
      const problem = `Expected ${expected ? 'a' : 'no'} value at ${place}`
      return { path, expected, actual: isThere, passed: isThere === expected, problem }
    }
    const expected = fillTexts(equals, valueFor)
    const problem = `Expected ${shown(expected)} at ${place}, found nothing`
    // isSame gets the unfilled "equals", because filling it would hide whether a text was nothing
    // but a variable. A problem is given only where nothing was found; otherwise both values speak
    // for themselves.
    return { path, expected, actual, passed: isSame(actual, equals, valueFor), ...(!isThere && { problem }) }
  },
  nameOf({ path, equals, exists }, t) {
    if (exists === false) return t('scenario.assertPathNotExist', { path })
    if (equals === undefined) return t('scenario.assertPathExists', { path })
    return t('scenario.assertPathEquals', { path, value: JSON.stringify(equals) })
  },
  example:
    '{"assert":"jsonPath","path":"$.items[0].id","equals":5} or {"assert":"jsonPath","path":"$.id","exists":true}: without "equals" and "exists" the value must be present',
  members: {
    path: {
      type: 'string',
      description:
        'dots, [n] and filters such as $.items[?(@.state=="open")].id; no wildcards. Alone it wants a value there.',
    },
    equals: { description: 'the value, of its own type.' },
    exists: { type: 'boolean', description: 'false where nothing may be.' },
  },
}

/** Texts that hold nothing but a variable are compared as texts, as all variables are. */
function isSame(actual: unknown, expected: unknown, valueFor: ValueFor): boolean {
  // With id set to "5", "{{id}}" matches both 5 and "5" in the answer, whereas a plain "5" matches
  // only the text. A name without a value falls back to the exact comparison.
  if (typeof expected === 'string') {
    const name = onlyNameInBraces(expected)
    const value = name && valueFor(name)
    return value === undefined
      ? actual === fillBraces(expected, valueFor)
      : actual !== undefined && writtenValue(actual) === value
  }
  if (Array.isArray(expected)) {
    return (
      Array.isArray(actual) &&
      actual.length === expected.length &&
      expected.every((item, index) => isSame(actual[index], item, valueFor))
    )
  }
  // For example, 9007199254740993 in a plan has become 9007199254740992, and Number() rounds the
  // text in the answer the same way. Neighbours that round alike can't be told apart.
  if (typeof expected === 'number' && Math.abs(expected) > Number.MAX_SAFE_INTEGER) {
    // The answer has such an integer as a text; the plan's own has been rounded.
    return Number(actual) === expected
  }
  if (!isRecord(expected)) return actual === expected
  // Equal key counts rule out extra members in the answer, while the order of keys does not
  // matter.
  return (
    isRecord(actual) &&
    Object.keys(actual).length === Object.keys(expected).length &&
    Object.entries(expected).every(
      ([key, member]) => Object.hasOwn(actual, key) && isSame(actual[key], member, valueFor),
    )
  )
}
