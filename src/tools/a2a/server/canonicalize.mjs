/**
 * The text of an Agent Card that its signature covers: the fields that A2A 1.0 names, as canonical JSON (RFC 8785).
 * Members that the schema does not name are left out, so a signature never covers itself.
 *
 * @param card what was read from JSON, by whomever it was written
 * @param schema for each type of message its fields: { type, mode, required }
 */
export function canonicalizeA2ACard(card, schema) {
  return serialize(message(card, 'AgentCard', 0))

  function message(value, type, depth) {
    const fields = Object.hasOwn(schema, type) && schema[type]
    if (!fields || !isObject(value)) throw new Error(`Invalid Agent Card object: ${type}`)
    const result = {}
    for (const [name, field] of Object.entries(fields)) {
      const member = Object.hasOwn(value, name) ? value[name] : null
      if (member !== null && member !== undefined) {
        const normalized = normalize(member, name, field, depth + 1)
        if (isPresent(normalized, field)) result[name] = normalized
      } else if (field.required) throw new Error(`Missing required Agent Card field: ${name}`)
    }
    return result
  }

  function normalize(member, name, { type, mode }, depth) {
    if (mode === 'repeated') {
      if (!Array.isArray(member)) throw new Error(`Expected array: ${name}`)
      return member.map((item) => single(item, type, depth))
    }
    if (mode === 'map') {
      if (!isObject(member)) throw new Error(`Expected map: ${name}`)
      return Object.fromEntries(
        Object.entries(member).map(([key, item]) => [free(key, depth), single(item, type, depth)]),
      )
    }
    return single(member, type, depth)
  }

  function single(value, type, depth) {
    checkDepth(depth)
    if (type === 'string' || type === 'bool') {
      if (typeof value !== (type === 'bool' ? 'boolean' : type))
        throw new Error('Invalid Agent Card field type.')
      return free(value, depth)
    }
    if (type !== 'google.protobuf.Struct') return message(value, type, depth)
    if (!isObject(value)) throw new Error('Expected object.')
    return free(value, depth)
  }
}

/** Protocol buffers leave out what has its default, unless the field says that it is there. */
function isPresent(value, { mode, required }) {
  if (mode === 'map') return Object.keys(value).length > 0
  if (required || mode === 'optional') return true
  return mode === 'repeated' ? value.length > 0 : value !== '' && value !== false
}

/** Any JSON value, checked. */
function free(value, depth) {
  checkDepth(depth)
  if (value === null || typeof value === 'boolean' || Number.isFinite(value)) return value
  if (typeof value === 'string') {
    if (/\p{Surrogate}/u.test(value)) throw new Error('Invalid Unicode.')
    return value
  }
  if (Array.isArray(value)) return value.map((item) => free(item, depth + 1))
  if (!isObject(value)) throw new Error('Invalid JSON value in Agent Card.')
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [free(key, depth + 1), free(item, depth + 1)]),
  )
}

function checkDepth(depth) {
  if (depth > 64) throw new Error('Agent Card nesting exceeds 64.')
}

const isObject = (value) => typeof value === 'object' && value !== null && !Array.isArray(value)

function serialize(value) {
  if (Array.isArray(value)) return `[${value.map(serialize).join(',')}]`
  if (!isObject(value)) return JSON.stringify(value)
  // The plain order of texts is that of their UTF-16 code units.
  const members = Object.keys(value).sort()
  return `{${members.map((key) => `${JSON.stringify(key)}:${serialize(value[key])}`).join(',')}}`
}
