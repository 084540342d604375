/*
 * Turns an edit of one row of the field table into the next schema and the next set of unfolded
 * rows. editRow finds the place through the paths that the row's node carries, has a helper build
 * the new root there, and passes it through changed, where a root identical to the old one counts
 * as no edit. Unfolded rows are remembered by ids tied to paths, so renaming, retyping or deleting
 * has to adjust them in the same step. addField serves the root, where no row is needed, and
 * placeOf gives the position among siblings.
 */
import { memberNames } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import type { Schema } from '../../openapi/document'
import { aroundReference } from './around-reference'
import { mayBeNull, nullPatch } from './dialect'
import { pathId, pruneExpandedIds, renameExpandedIds } from './expanded-ids'
import type { SchemaTreeNode } from './flatten-schema-tree'
import { insertAfter, moveKey } from './keys'
import { getAt, objectPathOf, type Patch, patched, type SchemaPath, setAt } from './paths'
import { removePart, renameMember, setProperty } from './properties'
import { referencePatch } from './ref-targets'
import { setRequiredAt } from './required'
import { declaredType, type SchemaTreeType, treeTypeChange } from './tree-types'

/** What a row of the field table can do to the schema. */
export type RowEdit =
  | { kind: 'rename'; name: string }
  | { kind: 'describe'; text: string }
  | { kind: 'type'; type: SchemaTreeType }
  | { kind: 'refer'; target: string }
  | { kind: 'null' }
  | { kind: 'required'; required: boolean }
  | { kind: 'move'; target: number }
  | { kind: 'add-below' }
  | { kind: 'add-nested' }
  | { kind: 'replace'; schema: Schema }
  | { kind: 'delete' }

/** The schema as the table shows it. */
export interface SchemaTree {
  /** The very same after an edit that changed nothing. */
  root: JsonObject
  /** The ids of unfolded rows. */
  expanded: ReadonlySet<string>
  /** The row that an edit added. */
  added?: string
}

/**
 * Additions all pass on this one object, so nothing may change it in place.
 */
const newField: Schema = { type: 'string' }
/**
 * Only own members count as taken, so an inherited name such as toString does not. Where there are
 * no siblings yet, every name is free.
 */
const freshName = (siblings: unknown) =>
  uniqueName('newField', (name) => isRecord(siblings) && Object.hasOwn(siblings, name), '')

/**
 * The node has to stem from this very root: its paths are followed in the root, and its schema is
 * what gets patched and put back.
 */
export function editRow({ root, expanded }: SchemaTree, node: SchemaTreeNode, edit: RowEdit): SchemaTree {
  const { path, parentPath, key, schema, dialect } = node
  // The schema whose required list names this row, if the parent path leads to one.
  const owner = objectPathOf(parentPath)
  // Ids worked out for an edit that came to nothing are dropped here, so the cases below may
  // compute them before they know whether the root changes.
  const changed = (next: unknown, ids = expanded, added?: SchemaPath): SchemaTree =>
    next === root
      ? { root, expanded }
      : { root: next as JsonObject, expanded: ids, added: added && pathId(added) }

  /** The root with the row's schema patched. */
  const patchedRow = (patch: Patch): unknown => {
    // A patch that alters nothing gives back the same schema. Returning the root itself then lets
    // changed see that, where setting the path could make a new root.
    const next = patched(schema, patch)
    return next === schema ? root : setAt(root, path, aroundReference(next, dialect))
  }

  switch (edit.kind) {
    case 'rename': {
      const ids = renameExpandedIds(expanded, path, [...parentPath, edit.name])
      return changed(renameMember(root, parentPath, key, edit.name), ids)
    }
    case 'describe':
      return changed(patchedRow({ description: edit.text.trim() || undefined }))
    case 'type': {
      // Compared with what a reference leads to: choosing object on a reference to an object keeps
      // the reference. A schema that is just true or false is no record, so it does take the type.
      const isKnown = isRecord(node.value) && declaredType(node.resolved) === edit.type
      if (isKnown) return { root, expanded }
      const ids = new Set(pruneExpandedIds(expanded, path))
      // What a list holds is the next question.
      if (edit.type === 'array') ids.add(node.id)
      return changed(setAt(root, path, treeTypeChange(schema, edit.type)), ids)
    }
    case 'refer':
      return changed(patchedRow(referencePatch(schema, edit.target)), pruneExpandedIds(expanded, path))
    case 'null':
      // One edit serves both ways: it allows null where the schema does not yet, and takes it away
      // where it does.
      return changed(patchedRow(nullPatch(schema, !mayBeNull(schema), dialect)))
    case 'required':
      // Without an owner there is no list to write to, and the untouched root counts as no edit.
      return changed(owner ? setRequiredAt(root, owner, key, edit.required) : root)
    case 'move':
      return changed(setAt(root, parentPath, moveKey(getAt(root, parentPath), key, edit.target)))
    case 'add-below': {
      const siblings = getAt(root, parentPath)
      const name = freshName(siblings)
      const next = setAt(root, parentPath, insertAfter(siblings, key, name, newField))
      return changed(next, expanded, [...parentPath, name])
    }
    case 'add-nested': {
      const name = freshName(schema.properties)
      const next = setAt(root, path, setProperty(schema, name, newField))
      // The row is unfolded along with the addition, or the new field would be hidden inside it.
      return changed(next, new Set(expanded).add(node.id), [...path, 'properties', name])
    }
    case 'replace':
      return changed(setAt(root, path, edit.schema))
    case 'delete': {
      // Before 3.1 a list has to say what it holds, be it anything.
      const isNeeded = dialect !== 'json-schema' && path.at(-1) === 'items' && node.kind === 'items'
      const removed = isNeeded ? setAt(root, path, {}) : removePart(root, path)
      return changed(removed, pruneExpandedIds(expanded, path))
    }
  }
}

/** A field at the end of the schema itself. */
export function addField({ root, expanded }: SchemaTree): SchemaTree {
  const name = freshName(root.properties)
  return { root: setProperty(root, name, newField), expanded, added: pathId(['properties', name]) }
}

/** Where a property stands among its siblings. */
export function placeOf({ root }: SchemaTree, { parentPath, key }: SchemaTreeNode): number {
  const siblings = getAt(root, parentPath)
  // The result is -1 when the parent is no record, and also when it no longer has the key.
  return isRecord(siblings) ? memberNames(siblings).indexOf(key) : -1
}

/**
 * A reference is ruled out even if it leads to an object, because add-nested writes properties
 * into the row's own schema and not into the target. An object without a type but with properties
 * does qualify, as declaredType infers it.
 */
export const mayHoldFields = ({ readOnly, schema, resolved }: SchemaTreeNode): boolean =>
  !readOnly && schema.$ref === undefined && declaredType(resolved) === 'object'
