/*
 * Wraps the schema tree editor so that it speaks the user's language. A table pairs each label
 * with a translation key, the component translates all of them whenever the translation function
 * changes, and the result goes to the editor together with the caller's props. The labels of the
 * schema forms come from a provider around it.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { SchemaEditorLabelsProvider } from './labels/designer-labels'
import { useSchemaEditorLabels } from './labels/use-schema-editor-labels'
import { SchemaTreeEditor, type SchemaTreeEditorProps } from './tree/schema-tree-editor'
import type { SchemaTreeLabels } from './tree/schema-tree-labels'

/** Where the application already says the same. */
const textKeys: SchemaTreeLabels = {
  title: 'debug.parameterTable.tabSchema',
  count: 'schemaTree.count',
  expand: 'common.tree.expandAll',
  collapse: 'common.tree.collapseAll',
  add: 'debug.formAdd',
  name: 'debug.parameterTable.name',
  type: 'common.type',
  required: 'debug.parameterTable.required',
  optional: 'debug.parameterTable.optional',
  description: 'debug.parameterTable.description',
  actions: 'common.tree.moreActions',
  empty: 'schemaTree.empty',
  emptyHint: 'schemaTree.emptyHint',
  overflow: 'schemaTree.overflow',
  reorder: 'schemaTree.reorder',
  dragHint: 'schemaTree.dragHint',
  collapseField: 'schemaTree.collapseField',
  expandField: 'schemaTree.expandField',
  fieldName: 'debug.schemaEditor.fieldName',
  invalidName: 'schemaTree.invalidName',
  reference: 'schemaTree.reference',
  recursive: 'schemaTree.recursive',
  any: 'debug.schemaEditor.anyValueAllowed',
  arrayOf: 'schemaTree.arrayOf',
  never: 'debug.schemaEditor.noValuesAllowed',
  selectType: 'debug.schemaEditor.selectTypePlaceholder',
  makeOptional: 'schemaTree.makeOptional',
  makeRequired: 'schemaTree.makeRequired',
  describe: 'debug.schemaEditor.descriptionPlaceholder',
  boolean: 'schemaTree.boolean',
  advanced: 'debug.schemaEditor.tabAdvanced',
  addBelow: 'schemaTree.addBelow',
  addNested: 'schemaTree.addNested',
  confirmDelete: 'schemaTree.confirmDelete',
  delete: 'database.manager.deleteName',
  confirm: 'schemaTree.confirm',
  deleteField: 'schemaTree.deleteField',
}

/** The field table in the user's language. */
export function SchemaTreeField(props: SchemaTreeEditorProps) {
  const { t } = useTranslation()
  // Rows compare their handlers by identity, and the labels are part of those. Labels made anew at
  // each drawing could therefore cause every row to be drawn again.
  const labels = useMemo(() => {
    // Interpolation is skipped so that placeholders stay in the texts. They are filled later for
    // each row, with the field's name or, for arrayOf, with the type of the items.
    const translated = Object.entries(textKeys).map(([name, key]) => [
      name,
      t(key, { skipInterpolation: true }),
    ])
    // The names are lost to the type checker on the way through entries. The cast holds because
    // textKeys is itself typed as the full set of labels.
    return Object.fromEntries(translated) as SchemaTreeLabels
  }, [t])
  // The props are spread last, so labels that a caller passes win over the translated ones.
  return (
    <SchemaEditorLabelsProvider labels={useSchemaEditorLabels()}>
      <SchemaTreeEditor labels={labels} {...props} />
    </SchemaEditorLabelsProvider>
  )
}
