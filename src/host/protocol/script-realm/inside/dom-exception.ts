/** In the order of their old numbers, of which some were never used. */
const names =
  'IndexSizeError,,HierarchyRequestError,WrongDocumentError,InvalidCharacterError,,NoModificationAllowedError,' +
  'NotFoundError,NotSupportedError,InUseAttributeError,InvalidStateError,SyntaxError,InvalidModificationError,' +
  'NamespaceError,InvalidAccessError,,TypeMismatchError,SecurityError,NetworkError,AbortError,URLMismatchError,' +
  'QuotaExceededError,TimeoutError,InvalidNodeTypeError,DataCloneError'
/**
 * The empty entries hold the places of unused numbers, so `HierarchyRequestError` stands at 2 and
 * gets code 3.
 */
const numbered = names.split(',')

export class DOMException extends Error {
  readonly code: number

  constructor(message = '', options: string | { name?: string; cause?: unknown } = 'Error') {
    // A plain string is the name. From an object the name is taken out, and the rest, such as
    // `cause`, goes to `Error`.
    const { name = 'Error', ...rest } = typeof options === 'string' ? { name: options } : options
    super(message, rest)
    Object.defineProperty(this, 'name', { value: name, configurable: true, enumerable: false })
    // A name that isn't listed is found at -1 and so gets 0.
    this.code = numbered.indexOf(name) + 1
  }
}
