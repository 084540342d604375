import { useEffect, useMemo, useRef, useState } from 'react'
import { isRecord, type JsonObject } from '../../base/record'
import { sameValue } from '../../openapi/text/same-value'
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

interface Options {
  received: unknown
  /** Whether to look out for owners that change the schema in place. */
  isStrict: boolean
  readOnly: boolean
  defaultExpanded?: Iterable<string>
  onChange: (schema: JsonObject) => void
  onError?: ReportError
}

const longestHistory = 200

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

  const history = useRef({ past: [] as SchemaTree[], future: [] as SchemaTree[], now: root })
  useEffect(() => {
    last.current = checked ?? {}
    for (const problem of problems) report(onError, problem)
    // Somebody else changed the schema: the steps back would undo that as well.
    if (!sameValue(history.current.now, root)) history.current = { past: [], future: [], now: root }
  }, [root, checked, problems, onError])

  function hand(next: SchemaTree) {
    setExpanded(next.expanded)
    if (next.root === root) return
    history.current.now = next.root
    runGuarded(
      'commit',
      () => {
        last.current = { schema: next.root, signature: schemaSignature(next.root) }
        onChange(next.root)
      },
      undefined,
      onError,
    )
  }

  const tree: SchemaTree = { root, expanded }
  return {
    tree,
    setExpanded,
    /** False when there was nothing to change. */
    commit(next: SchemaTree): boolean {
      if (readOnly || next.root === root) return false
      const { past } = history.current
      history.current.past = [...past.slice(1 - longestHistory), tree]
      history.current.future = []
      hand(next)
      return true
    },
    /** Back to the state before the latest edit, or forward again. */
    step(from: 'past' | 'future') {
      const next = readOnly ? undefined : history.current[from].pop()
      if (!next) return
      history.current[from === 'past' ? 'future' : 'past'].push(tree)
      hand(next)
    },
  }
}
