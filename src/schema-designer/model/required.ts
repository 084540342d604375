import { isRecord } from '../../base/record'
import { getAt, mergeAt, type SchemaPath } from './paths'

/** Lists the property as required by the object at the path, or no longer. */
export function setRequiredAt(root: unknown, owner: SchemaPath, name: string, isRequired: boolean): unknown {
  const required = requiredAt(root, owner)
  if (required.includes(name) === isRequired) return root
  const names = isRequired ? [...required, name] : required.filter((other) => other !== name)
  return mergeAt(root, owner, { required: names.length > 0 ? names : undefined })
}

function requiredAt(root: unknown, owner: SchemaPath): unknown[] {
  const target = getAt(root, owner)
  return isRecord(target) && Array.isArray(target.required) ? target.required : []
}
