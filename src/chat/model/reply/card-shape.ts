import { isFilled, isRecord, isText, listOf } from '../../../base/record'
import { pointerKeys } from '../../../openapi/json-pointer'

// What models write in place of the parts of a card, where it can only mean one thing.

const verbs: Record<string, string> = {
  create: 'add',
  insert: 'add',
  append: 'add',
  set: 'replace',
  update: 'replace',
  modify: 'replace',
  delete: 'remove',
}

/** One change as it is meant: with a pointer as its path, or another word for the same. */
export function opShape(op: unknown): unknown {
  if (!isRecord(op) || !isText(op.op)) return op
  const verb = op.op.toLowerCase()
  return { ...op, op: verbs[verb] ?? verb, path: pathShape(op.path) }
}

function pathShape(path: unknown): unknown {
  const [only, ...more] = listOf(path)
  const pointer = more.length === 0 && isText(only) && /^#?\/[^/]+\//.test(only) ? only : path
  const keys = isText(pointer) && /^#?\//.test(pointer) ? pointerKeys(pointer) : pointer
  if (!Array.isArray(keys)) return path
  const texts = keys.map((key) => (Number.isInteger(key) ? String(key) : key))
  const [section, route] = texts
  // "~1repairs" and "repairs" can only be the path "/repairs".
  return section === 'paths' && isText(route) && !route.startsWith('x-')
    ? texts.with(1, `/${route.replaceAll('~1', '/').replace(/^\/+/, '')}`)
    : texts
}

/** An option that is nothing but its label. */
export function optionShape(option: unknown): unknown {
  if (isFilled(option)) return { label: option, value: option }
  if (!isRecord(option)) return option
  const { label = option.value, value = label } = option
  return { label, value }
}
