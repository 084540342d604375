/*
 * Draws the nested tree of what can be ticked for a GraphQL type. SelectionTree lists the type's
 * fields as FieldRows and, for an abstract type, its possible types as Fragments; both render a
 * SelectionTree again one level deeper, so the recursion goes on just where something is open.
 * Each step adds to the query path, and that path is the key by which a row finds itself in the
 * builder's shared state. Clicks change that state through the builder, and the rows read it back
 * through selectors.
 */
import { memo } from 'react'
import { Trans, useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { Checkbox } from '../../ui-kit/checkbox'
import { ChevronDown, ChevronRight } from '../../ui-kit/icons'
import { fieldPath, fragmentPath, type QueryPath } from '../model/graphql/query-path'
import { expand, tickField } from '../model/graphql/query-structure'
import {
  type GraphqlField,
  type GraphqlType,
  isAbstract,
  isComposite,
  namedTypeOf,
  possibleTypesOf,
  typeLabel,
} from '../model/graphql/schema-index'
import { ArgumentList } from './argument-editor'
import { useBuilder, useBuilderState, useProblem } from './builder-context'
import { ErrorHint } from './error-hint'

/**
 * Types may refer to each other in a circle, such as a user with friends who are users, so the
 * schema itself sets no end. Depth starts at 0 and is tested with >, so levels 0 to 20 are drawn
 * and level 21 shows a note.
 */
const deepest = 20

interface SelectionTreeProps {
  type: GraphqlType
  /** Of the field whose parts these are. */
  path: QueryPath
  /**
   * Fields and fragments count alike: each passes depth + 1 to the tree below it.
   */
  depth?: number
  /** Shows what the type has, of a field that is not in the query. */
  readOnly?: boolean
}

/** What can be chosen of a type. */
export function SelectionTree({ type, path, depth = 0, readOnly = false }: SelectionTreeProps) {
  const { t } = useTranslation()
  const schema = useBuilderState((state) => state.schema)
  // The filter makes a new array each time; useShallow compares its elements, so a state change
  // that leaves the same fields does not render the tree again. A deprecated field that is ticked
  // stays in sight even when such fields are hidden, or it could not be unticked.
  const fields = useBuilderState(
    useShallow(({ hidesDeprecated, structure }) =>
      (type.fields ?? []).filter(
        ({ name, isDeprecated }) =>
          !hidesDeprecated || !isDeprecated || structure.selection.has(fieldPath(path, name)),
      ),
    ),
  )
  // Stands after the hooks, because React needs the same hooks in the same order at every render.
  if (depth > deepest) return <p>{t('graphql.maxDepth')}</p>
  // An interface can show both its own fields and its possible types, a union just the types. The
  // note that nothing can be selected is therefore kept to types that are not abstract.
  const isOneOfMany = isAbstract(type)
  return (
    <div className="kr-query-nested">
      {isOneOfMany && (
        <p>
          <Trans
            i18nKey={type.kind === 'UNION' ? 'graphql.unionNote' : 'graphql.interfaceNote'}
            values={{ name: type.name }}
            components={{ code: <code /> }}
          />
        </p>
      )}
      {fields.map((field) => (
        <FieldRow
          key={field.name}
          field={field}
          path={fieldPath(path, field.name)}
          depth={depth}
          readOnly={readOnly}
        />
      ))}
      {!isOneOfMany && fields.length === 0 && <p>{t('graphql.noSelectable', { name: type.name })}</p>}
      {isOneOfMany &&
        possibleTypesOf(schema, type).map((possible) => (
          <Fragment
            key={possible.name}
            type={possible}
            path={fragmentPath(path, possible.name)}
            depth={depth}
            readOnly={readOnly}
          />
        ))}
    </div>
  )
}

/** The fields that only one of several types has. */
const Fragment = memo(function Fragment(props: Required<SelectionTreeProps>) {
  const { type, path, depth, readOnly } = props
  const builder = useBuilder()
  // Fragments are unfolded through structure.expanded, by an edit of the structure, while fields
  // use the separate open set and toggleOpen.
  const isExpanded = useBuilderState(({ structure }) => structure.expanded.has(path))
  const problem = useProblem(path)
  return (
    <div className="kr-query-field">
      <div className="kr-query-row">
        <button
          type="button"
          aria-expanded={isExpanded}
          disabled={readOnly}
          onClick={() => builder.edit((structure) => expand(structure, path, !isExpanded))}
        >
          {isExpanded ? (
            <ChevronDown aria-hidden="true" />
          ) : (
            <ChevronRight aria-hidden="true" className="kr-directional" />
          )}
          <code>... on {type.name}</code>
        </button>
        <ErrorHint text={problem} />
      </div>
      {isExpanded && <SelectionTree type={type} path={path} depth={depth + 1} />}
    </div>
  )
})

interface FieldRowProps {
  field: GraphqlField
  /**
   * Ends with this field, so the nested tree takes it unchanged as the path of its parent. It is
   * looked up in sets and compared by memo, so building it twice has to give identical values.
   */
  path: QueryPath
  depth: number
  readOnly: boolean
}

const FieldRow = memo(function FieldRow({ field, path, depth, readOnly }: FieldRowProps) {
  const { t } = useTranslation()
  const builder = useBuilder()
  // The object is new at each call, so useShallow compares its four members, and a tick elsewhere
  // leaves this row alone unless one of them differs. A field that is itself selected is not
  // partial, so a box is not both at once. The type is undefined when the schema does not know it,
  // and an open row then says so.
  const { type, isOpen, isTicked, isPartial } = useBuilderState(
    useShallow(({ schema, open, structure, ancestors }) => ({
      type: schema.types.get(namedTypeOf(field.type) ?? ''),
      isOpen: open.has(path),
      isTicked: structure.selection.has(path),
      isPartial: ancestors.has(path) && !structure.selection.has(path),
    })),
  )
  const problem = useProblem(path)
  const hasMore = isComposite(type)
  const { name, args, description, isDeprecated, deprecationReason } = field

  // The parameter is the wanted state and hides the outer isTicked, which still holds the state
  // before the click. Unticking leaves the row as open as it was.
  function tick(isTicked: boolean) {
    builder.edit((structure) => tickField(structure, path, isTicked))
    // A field with parts needs some of them.
    if (isTicked && hasMore) builder.toggleOpen(path, true)
  }
  return (
    <div className="kr-query-field">
      <div className="kr-query-row">
        {hasMore || args?.length ? (
          <Disclosure path={path} name={name} isOpen={isOpen} />
        ) : (
          <span className="kr-query-no-disclosure" />
        )}
        <label title={description ?? undefined}>
          <Checkbox
            checked={isTicked}
            ref={(box) => {
              // HTML has no attribute for the indeterminate state, it is a property of the
              // element, so it is set through the ref. The callback is a new function at each
              // render, which makes React run it again and keeps the box in step with isPartial;
              // box is null when the element goes.
              if (box) box.indeterminate = isPartial
            }}
            disabled={readOnly}
            onChange={({ target }) => tick(target.checked)}
          />
          <span>{name}</span>
        </label>
        <small>{typeLabel(field.type)}</small>
        {isDeprecated && <em title={deprecationReason ?? undefined}>{t('graphql.deprecated')}</em>}
        <ErrorHint text={problem} />
      </div>
      {isOpen && (
        <>
          {!readOnly && args && args.length > 0 && <ArgumentList args={args} path={path} />}
          {!type && <p>{t('graphql.missingType', { name: namedTypeOf(field.type) ?? 'unknown' })}</p>}
          {type && hasMore && <SelectionTree type={type} path={path} depth={depth + 1} readOnly={readOnly} />}
        </>
      )}
    </div>
  )
})

interface DisclosureProps {
  path: QueryPath
  name: string
  isOpen: boolean
}

/** Shows and hides what is below a field. */
export function Disclosure({ path, name, isOpen }: DisclosureProps) {
  // Keeps no state: the caller passes isOpen, and a click asks for the opposite of what was drawn.
  // It takes no readOnly, so the parts of a field outside the query can still be looked at.
  const { t } = useTranslation()
  const builder = useBuilder()
  return (
    <button
      type="button"
      aria-label={`${t(isOpen ? 'graphql.collapse' : 'graphql.expand')}: ${name}`}
      aria-expanded={isOpen}
      onClick={() => builder.toggleOpen(path, !isOpen)}
    >
      {isOpen ? (
        <ChevronDown aria-hidden="true" />
      ) : (
        <ChevronRight aria-hidden="true" className="kr-directional" />
      )}
    </button>
  )
}
