/*
 * Renders one root field of the schema as a row with a checkbox and, when open, a section for each
 * time the query asks for it. The uses are read from the builder's structure, and changes go back
 * through builder.edit as functions from the old structure to the new one. The row works by field
 * name and covers all uses, whereas a section works by the path of its own use.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { Checkbox } from '../../ui-kit/checkbox'
import { IconButton } from '../../ui-kit/icon-button'
import { Plus, Trash2 } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import { addRootField, type RootField, removeRootField, setAlias } from '../model/graphql/query-structure'
import {
  type GraphqlField,
  type GraphqlType,
  isComposite,
  namedTypeOf,
  typeLabel,
} from '../model/graphql/schema-index'
import { ArgumentList } from './argument-editor'
import { useBuilder, useBuilderState, useProblem } from './builder-context'
import { ErrorHint } from './error-hint'
import { Disclosure, SelectionTree } from './selection-tree'

/** A field that a query can begin with, and what was chosen of it. */
export const RootFieldItem = memo(function RootFieldItem({ field }: { field: GraphqlField }) {
  const { t } = useTranslation()
  const builder = useBuilder()
  const { name } = field
  // filter returns a new array each time. useShallow compares the roots in it, so edits that leave
  // this field's roots alone do not render the row again.
  const roots = useBuilderState(
    useShallow(({ structure }) => structure.roots.filter((root) => root.field.name === name)),
  )
  // Undefined when the schema has no such type; an open use then shows a message in place of the
  // sub-fields.
  const type = useBuilderState(({ schema }) => schema.types.get(namedTypeOf(field.type) ?? ''))
  // Openness is kept under the field's name, so all its uses open and close together.
  const isOpen = useBuilderState(({ open }) => open.has(name))
  const isUsed = roots.length > 0
  // A scalar without arguments gets no disclosure, only a spacer.
  const hasMore = isComposite(type) || Boolean(field.args?.length)

  // Unticking takes out every use: reduce hands the structure left by one removal to the next, so
  // with two uses the second is removed from a structure that already lacks the first. Ticking
  // adds one use.
  const toggle = () =>
    builder.edit((structure) =>
      isUsed
        ? roots.reduce((left, { path }) => removeRootField(left, path), structure)
        : addRootField(structure, field),
    )
  // An open field that is not in the query shows its sub-fields read-only, under a path made up
  // for the preview and not that of a use.
  return (
    <div className="kr-query-field">
      <div className="kr-query-row">
        {hasMore ? (
          <Disclosure path={name} name={name} isOpen={isOpen} />
        ) : (
          <span className="kr-query-no-disclosure" />
        )}
        <label title={field.description ?? undefined}>
          <Checkbox checked={isUsed} onChange={toggle} />
          <span>{name}</span>
        </label>
        <small>{typeLabel(field.type)}</small>
        {field.isDeprecated && (
          <em title={field.deprecationReason ?? undefined}>{t('graphql.deprecated')}</em>
        )}
        {isUsed && (
          <IconButton
            icon={<Plus />}
            label={t('graphql.addAgain', { name })}
            onClick={() => builder.edit((structure) => addRootField(structure, field))}
          />
        )}
      </div>
      {isOpen &&
        roots.map((root) => (
          <RootFieldUse key={root.path} root={root} type={type} isOneOfSeveral={roots.length > 1} />
        ))}
      {isOpen && !isUsed && type && isComposite(type) && (
        <SelectionTree type={type} path={`preview of ${name}`} readOnly />
      )}
    </div>
  )
})

interface RootFieldUseProps {
  root: RootField
  type: GraphqlType | undefined
  /**
   * A lone use has no remove button; it goes when the field is unticked.
   */
  isOneOfSeveral: boolean
}

function RootFieldUse({ root: { path, field, alias }, type, isOneOfSeveral }: RootFieldUseProps) {
  const { t } = useTranslation()
  const builder = useBuilder()
  const problem = useProblem(path)
  // Only errors whose kind ends in '-alias' mark the input as invalid. The hint beside it shows
  // the first error at this path, whatever its kind.
  const isAliasWrong = useBuilderState(({ generated }) =>
    generated.errors.some((error) => error.path === path && error.kind.endsWith('-alias')),
  )
  const { name, args } = field
  // An empty alias falls back to the field's name, here and in the label of the remove button, so
  // a use has a label without an alias too.
  return (
    <section className="kr-query-use" aria-label={alias || name}>
      <div className="kr-query-row">
        <TextInput
          size="xs"
          aria-label={t('graphql.aliasFor', { name })}
          aria-invalid={isAliasWrong}
          placeholder={t('graphql.alias')}
          value={alias}
          onChange={({ target }) => builder.edit((structure) => setAlias(structure, path, target.value))}
        />
        <ErrorHint text={problem} />
        {isOneOfSeveral && (
          <IconButton
            icon={<Trash2 />}
            label={t('graphql.removeUse', { name: alias || name })}
            onClick={() => builder.edit((structure) => removeRootField(structure, path))}
          />
        )}
      </div>
      {args && args.length > 0 && <ArgumentList args={args} path={path} />}
      {!type && <p>{t('graphql.missingType', { name: namedTypeOf(field.type) ?? 'unknown' })}</p>}
      {type && isComposite(type) && <SelectionTree type={type} path={path} />}
    </section>
  )
}
