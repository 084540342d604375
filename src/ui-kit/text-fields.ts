/** Where people write, and the keys that undo are about what they wrote there. */
export const textFields = 'input:not([type="checkbox"], [type="radio"]), textarea, [contenteditable]'

const names = new WeakMap<Element, string>()
let count = 0
let handing: string | undefined

/** While it runs, what was typed in that field reaches its owner: somebody may have left the field by now. */
export function asTypedIn<Result>(field: string, handOut: () => Result): Result {
  handing = field
  try {
    return handOut()
  } finally {
    handing = undefined
  }
}

/** A name for the field that an edit was typed in, if it was typed. */
export function typedField(): string | undefined {
  const field = document.activeElement
  if (handing !== undefined || !field?.matches(textFields)) return handing
  const name = names.get(field) ?? `field ${++count}`
  names.set(field, name)
  return name
}
