/*
 * Walks from one $ref to the next inside a single document until it meets a value that is no
 * reference, and remembers that value under the reference first asked for. Failures are not
 * remembered.
 */
import { isRecord } from '../base/record'
import { resolveLocalPointer } from '../openapi/references/local-reference'

/** Follows the references of one document. Leniently, one that leads nowhere stays as it is; else it throws. */
export class RefResolver {
  readonly #document: unknown
  readonly #isLenient: boolean
  readonly #resolved = new Map<string, unknown>()

  constructor(document: unknown, isLenient = false) {
    this.#document = document
    this.#isLenient = isLenient
  }

  /** The value, or what stands where its `$ref` points. */
  deref(value: unknown): unknown {
    return isRecord(value) && typeof value.$ref === 'string' ? this.resolveRef(value.$ref) : value
  }

  resolveRef(ref: string): unknown {
    if (this.#resolved.has(ref)) return this.#resolved.get(ref)
    const chain = new Set<string>()
    let next = ref
    while (true) {
      if (!next.startsWith('#/')) return this.#fail('Only in-document references are supported', next)
      // Without the set, #/a pointing to #/b and back would loop forever.
      if (chain.has(next)) return this.#fail('Circular reference detected while resolving', next)
      chain.add(next)
      const target = resolveLocalPointer(next, this.#document)
      if (target === undefined) return this.#fail('Broken reference', next)
      if (!isRecord(target) || typeof target.$ref !== 'string') {
        this.#resolved.set(ref, target)
        return target
      }
      next = target.$ref
    }
  }

  #fail(problem: string, $ref: string) {
    // Names the link that failed, not the one asked for: if #/a leads to a missing #/b, the result
    // refers to #/b.
    if (this.#isLenient) return { $ref }
    throw new Error(`${problem}: ${$ref}`)
  }
}
