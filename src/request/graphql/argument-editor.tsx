/*
 * Renders the arguments of a GraphQL field as a tree of editors. Every argument has a path, under
 * which the shared builder state keeps its value, list items, expansion and problem; edits go back
 * through the builder as changes to that structure. ArgumentEditor calls itself for the fields of
 * an input object and the items of a list, until ScalarInput edits a single value.
 */
import { memo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../ui-kit/icon-button'
import { ChevronDown, ChevronRight, Plus, Trash2 } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { TextInput } from '../../ui-kit/text-input'
import { type ArgumentNode, argumentNode } from '../model/graphql/argument-node'
import { argumentPath, fieldPath, listItemPath, type QueryPath } from '../model/graphql/query-path'
import { addListItem, expand, removeListItem, setValue } from '../model/graphql/query-structure'
import { type InputValue, typeLabel } from '../model/graphql/schema-index'
import { useBuilder, useBuilderState, useProblem } from './builder-context'
import { ErrorHint } from './error-hint'

export function ArgumentList({ args, path }: { args: readonly InputValue[]; path: QueryPath }) {
  const { t } = useTranslation()
  return (
    <fieldset className="kr-query-arguments">
      <legend>{t('graphql.arguments')}</legend>
      {args.map((input) => (
        <ArgumentEditor key={input.name} input={input} path={argumentPath(path, input.name)} />
      ))}
    </fieldset>
  )
}

interface ArgumentEditorProps {
  input: InputValue
  path: QueryPath
  /**
   * Grows by one with each object or list around the argument, and goes to argumentNode, which
   * takes it into account when it sorts the input into a kind.
   */
  depth?: number
  /** The input objects around it. */
  within?: string
}

/** One argument; what an input object or a list holds follows below it. */
const ArgumentEditor = memo(function ArgumentEditor({
  input,
  path,
  depth = 0,
  within = ' ',
}: ArgumentEditorProps) {
  const { t } = useTranslation()
  const builder = useBuilder()
  const schema = useBuilderState((state) => state.schema)
  const isExpanded = useBuilderState(({ structure }) => structure.expanded.has(path))
  const items = useBuilderState(({ structure }) => structure.lists.get(path))
  const problem = useProblem(path)
  const node = argumentNode(schema, input, depth)

  let control: ReactNode
  let below: ReactNode
  switch (node.kind) {
    // Nothing can be edited here. The message of the node shows in the row, in place of a problem.
    case 'error':
      break
    case 'object': {
      const { name, inputFields } = node.type
      // Names stand between spaces so that only whole ones match: inside UserFilter the text is "
      // UserFilter ", which does not contain " User ". A type that recurs within itself gets a
      // plus sign instead of an arrow.
      const isNested = within.includes(` ${name} `)
      const toggle = isExpanded ? 'graphql.collapse' : isNested ? 'graphql.addCondition' : 'graphql.expand'
      control = (
        <IconButton
          icon={
            isExpanded ? <ChevronDown /> : isNested ? <Plus /> : <ChevronRight className="kr-directional" />
          }
          label={`${t(toggle)}: ${input.name}`}
          title={t(toggle)}
          aria-expanded={isExpanded}
          onClick={() => builder.edit((structure) => expand(structure, path, !isExpanded))}
        />
      )
      // Nested fields are built only when expanded. Without that, an input type that refers to
      // itself would unfold further than anybody asked.
      below = isExpanded && (
        <div className="kr-query-nested">
          {inputFields?.map((field) => (
            <ArgumentEditor
              key={field.name}
              input={field}
              path={fieldPath(path, field.name)}
              depth={depth + 1}
              within={`${within}${name} `}
            />
          ))}
          {!inputFields?.length && <p>{t('graphql.noInputField', { name })}</p>}
        </div>
      )
      break
    }
    case 'list':
      control = (
        <IconButton
          icon={<Plus />}
          label={`${t('graphql.addItem')}: ${input.name}`}
          title={t('graphql.addItem')}
          onClick={() => builder.edit((structure) => addListItem(structure, path))}
        />
      )
      // Items are keyed by id and not by place. When the first of the ids 4 and 5 is removed, 5
      // keeps its path and its value and is merely labelled as number 1. A list is no input
      // object, so within passes on unchanged.
      below = (
        <div className="kr-query-nested">
          {items?.map((id, place) => (
            <div key={id} className="kr-query-item">
              <ArgumentEditor
                input={{ name: t('graphql.item', { number: place + 1 }), type: node.itemType }}
                path={listItemPath(path, id)}
                depth={depth + 1}
                within={within}
              />
              <IconButton
                icon={<Trash2 />}
                label={t('graphql.removeItem', { number: place + 1 })}
                onClick={() => builder.edit((structure) => removeListItem(structure, path, id))}
              />
            </div>
          ))}
          {!items?.length && <p>{t('graphql.noItem')}</p>}
        </div>
      )
      break
    default:
      control = <ScalarInput node={node} name={input.name} path={path} isInvalid={problem !== undefined} />
  }
  return (
    <div className="kr-query-argument">
      <div className="kr-query-argument-row">
        <span title={input.description ?? undefined}>
          {input.name}
          {node.required && <b title={t('graphql.isRequired', { name: input.name })}>*</b>}{' '}
          <small>{typeLabel(input.type)}</small>
        </span>
        {control}
        <ErrorHint text={node.kind === 'error' ? node.message : problem} />
      </div>
      {below}
    </div>
  )
})

interface ScalarInputProps {
  node: ArgumentNode & { kind: 'scalar' }
  name: string
  path: QueryPath
  isInvalid: boolean
}

function ScalarInput({ node: { type, defaultText }, name, path, isInvalid }: ScalarInputProps) {
  const { t } = useTranslation()
  const builder = useBuilder()
  // An empty string stands for a value that is not set.
  const value = useBuilderState(({ structure }) => structure.values.get(path)) ?? ''
  // Everything is stored as the text typed or chosen, numbers and booleans included.
  const change = (next: string) => builder.edit((structure) => setValue(structure, path, next))
  // Boolean is a scalar without enum values, so its two choices are spelled out. Other scalars
  // give undefined and fall through to the text field.
  const choices = type.name === 'Boolean' ? ['true', 'false'] : type.enumValues?.map((each) => each.name)
  if (choices) {
    return (
      <NativeSelect
        size="xs"
        fluid
        aria-label={name}
        aria-invalid={isInvalid}
        value={value}
        onChange={({ target }) => change(target.value)}
      >
        <option value="">
          {defaultText ? t('graphql.defaultValue', { value: defaultText }) : t('graphql.unset')}
        </option>
        {choices.map((choice) => (
          <option key={choice}>{choice}</option>
        ))}
      </NativeSelect>
    )
  }
  // A number field accepts whole steps by default and would mark 1.5 as invalid, hence the free
  // step for Float. Int keeps the default. The placeholder shows the default value or, without
  // one, the name of the type.
  return (
    <TextInput
      size="xs"
      type={type.name === 'Int' || type.name === 'Float' ? 'number' : 'text'}
      step={type.name === 'Float' ? 'any' : undefined}
      aria-label={name}
      aria-invalid={isInvalid}
      placeholder={defaultText || type.name}
      value={value}
      onChange={({ target }) => change(target.value)}
    />
  )
}
