import { type Expression, nothing, type Statement } from '../code'
import type { Syntax } from '../syntax'
import { pattern } from './rust-types'

// What `match` and `if let` take out of a value of Rust.

/** `Ok(user) => …`: what was matched goes on under that name. */
export function namesIn(matched: Expression, arm: Syntax): Statement[] {
  const named = arm.get('pattern')?.children[0]
  if (named?.type !== 'tuple_struct_pattern') return []
  // `Err(response) => …` is another thing than what the same call gives when all goes well.
  const isError = /^Err\b/.test(named.text)
  const value = isError ? nothing : takenOut(heldIn(matched, named.get('type')), named)
  return [{ is: 'let', to: pattern(named), value }]
}

/** `Answer::Page(page) => …`: what that choice of a type holds. */
const heldIn = (matched: Expression, choice: Syntax | undefined): Expression =>
  choice && isOwnChoice(choice)
    ? { is: 'member', of: matched, name: choice.get('name')?.text ?? '' }
    : matched

/** `Answer::Page`, `Self::Ok`, and not `Poll::Ready` */
export const isOwnChoice = ({ type, text }: Syntax): boolean =>
  /^scoped_(?:type_)?identifier$/.test(type) &&
  (text.startsWith('Self::') ||
    !/::(?:[a-z]\w*|Ok|Err|Some|Ready|Success|Left|Right|Borrowed|Owned)$/.test(text))

/** `if let Some(user) = found`, `Ok(Some(user)) => …`: what that names is there. */
export const takenOut = (value: Expression, named: Syntax | undefined): Expression =>
  named && /^(?:Ok\()?Some\(/.test(named.text)
    ? { is: 'call', to: { is: 'member', of: value, name: 'unwrap' }, args: [], line: named.line }
    : value
