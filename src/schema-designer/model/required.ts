import { isRecord } from '../../base/record'
import { getAt, mergeAt, type SchemaPath } from './paths'

/** Lists the property as required by the object at the path, or no longer. */
export function setRequiredAt(root: unknown, owner: SchemaPath, name: string, isRequired: boolean): unknown {
  const required = requiredAt(root, owner)
  if (required.includes(name) === isRequired) return root
  const names = isRequired ? [...required, name] : required.filter((other) => other !== name)
  return mergeAt(root, owner, { required: names.length > 0 ? names : undefined })
}

export function renameRequiredAt(root: unknown, owner: SchemaPath, old: string, name: string): unknown {
  const required = requiredAt(root, owner)
  if (!required.includes(old)) return root
  // The new name may be listed already, without a property of that name: it must not stand there twice.
  const names = new Set(required.map((other) => (other === old ? name : other)))
  return mergeAt(root, owner, { required: [...names] })
}

function requiredAt(root: unknown, owner: SchemaPath): unknown[] {
  const target = getAt(root, owner)
  return isRecord(target) && Array.isArray(target.required) ? target.required : []
}
