/*
 * Keeps the schema that the table shows in step with the one its owner holds. The received value
 * becomes the root; in strict mode it is checked first, and copied when it was changed in place.
 * An edit goes out through commit, which remembers the present tree and hands the next root to the
 * owner. That root is shown once the owner passes it back as received, while the unfolded ids are
 * kept here as state.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { isRecord, type JsonObject } from '../../base/record'
import { cloneSchema } from '../model/clone-schema'
import {
  type CheckedSchema,
  checkSchemaProp,
  type ReportError,
  report,
  runGuarded,
  type SchemaEditorError,
  schemaSignature,
} from '../model/guard'
import type { SchemaTree } from '../model/tree-edits'
import { useOwnHistory, type Way } from './use-own-history'

interface Options {
  received: unknown
  /** Whether to look out for owners that change the schema in place. */
  isStrict: boolean
  readOnly: boolean
  defaultExpanded?: Iterable<string>
  onChange: (schema: JsonObject, field?: string) => void
  onError?: ReportError
}

/** The schema that the table works on, and the way back through its edits. */
export function useSchemaTree(options: Options) {
  const { received, isStrict, readOnly, onChange, onError } = options
  const last = useRef<Partial<CheckedSchema>>({})
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set(options.defaultExpanded))

  const { root, checked, problems } = useMemo(() => {
    const problems: SchemaEditorError[] = []
    const note = (problem: SchemaEditorError) => problems.push(problem)
    if (!isStrict) return { root: isRecord(received) ? received : {}, problems }
    const checked = checkSchemaProp(received, last.current, note)
    if (!checked.mutated) return { root: checked.schema, checked, problems }
    note({ scope: 'commit', message: 'schema prop was mutated in place, rebuilding the tree' })
    const copy = runGuarded('commit', () => cloneSchema(checked.schema), checked.schema, note)
    return { root: copy, checked, problems }
  }, [received, isStrict, onError])

  useEffect(() => {
    last.current = checked ?? {}
    for (const problem of problems) report(onError, problem)
  }, [checked, problems, onError])

  const tree: SchemaTree = { root, expanded }
  const { remember, turn, expect } = useOwnHistory(tree)

  function hand(next: SchemaTree, field?: string) {
    setExpanded(next.expanded)
    if (next.root === root) return
    // Must come before onChange: when this root comes back as received, the history finds it
    // known. Otherwise one edit would become two steps, the second as a change beside the table.
    expect(next.root)
    runGuarded(
      'commit',
      () => {
        // The signature is taken before the owner gets the object, so what the owner changes in it
        // during onChange is not part of it.
        last.current = { schema: next.root, signature: schemaSignature(next.root) }
        onChange(next.root, field)
      },
      undefined,
      onError,
    )
  }

  return {
    tree,
    setExpanded,
    /** False when there was nothing to change. */
    commit(next: SchemaTree, field?: string): boolean {
      if (readOnly || next.root === root) return false
      remember(tree, field)
      hand(next, field)
      return true
    },
    /** Back to the state before the latest edit, or forward again. */
    step(from: Way) {
      const next = readOnly ? undefined : turn(from, tree)
      if (next) hand(next)
    },
  }
}
