/**
 * For a dialog or popover: Escape first belongs to a field that has a use for it, such as taking back what was typed.
 * The field says so with `data-own-escape`.
 */
export function keepOwnEscape(event: KeyboardEvent): void {
  if (event.target instanceof Element && event.target.closest('[data-own-escape]')) event.preventDefault()
}
