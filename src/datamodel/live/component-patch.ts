import { dump } from 'js-yaml'
import { isRecord } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { i18n } from '../../locales/i18n'
import { ownMember } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { patchText } from '../../openapi/patch-text'
import { schemaHome } from '../../openapi/schema-home'
import { readNotation } from '../../openapi/text/notation'
import { type MergePlan, mergeIntoComponents, type TableSchema } from '../core/live/schema-from-live'

export interface ComponentPatch {
  plan: MergePlan
  before: string
  after: string
}

/** A text that holds no document gives way to a new one. Fails when it can't be parsed. */
function readBase(text: string): { before: string; document: unknown } {
  const document = parse(text)
  if (isRecord(document)) return { before: text, document }
  const fresh = {
    openapi: '3.1.0',
    info: { title: i18n.t('common.untitledApi'), version: '1.0.0' },
    paths: {},
    components: { schemas: {} },
  }
  return { before: dump(fresh, { lineWidth: -1, noRefs: true }), document: fresh }
}

function parse(text: string): unknown {
  try {
    return parseSpecCached(text)
  } catch {
    throw new Error(i18n.t('database.live.resultYamlParse'))
  }
}

/** The component that goes by this name, or else a name that differs from all others in more than case. */
export function componentNameIn(text: string, wanted: string): string {
  const { document } = readBase(text)
  const schemas = schemaHome(document).reduce<unknown>(ownMember, document)
  const names = isRecord(schemas) ? Object.keys(schemas) : []
  if (names.includes(wanted)) return wanted
  const taken = new Set(names.map((name) => name.toLowerCase()))
  return uniqueName(wanted, (name) => taken.has(name.toLowerCase()), '')
}

/** Adds a schema to the components of a document's text, or to the one of that name what it lacks. */
export function patchComponent(text: string, name: string, schema: TableSchema): ComponentPatch {
  const { before, document } = readBase(text)
  const plan = mergeIntoComponents(document, name, schema)
  const format = readNotation(before).json ? 'json' : 'yaml'
  return { plan, before, after: plan.empty ? before : patchText(before, plan.ops, format) }
}
