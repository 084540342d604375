/*
 * Settles the media type in which a view's body is sent, by changing `contract.bodyTypes` in
 * place. It acts only if JSON is already in that set. The parsers of the view are then weighed
 * against binary parts in the body schema, and JSON is either kept or replaced by one other type.
 */
import { recordOf } from '../../../base/record'
import { formType } from '../../program/contract'
import { itemsOf, type Module, membersOf, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { sentFor } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import type { Reading } from '../routes'
import { classNamed } from './django-authentication'
import { attribute, basesOf, nameOf } from './django-classes'
import { settingsOf } from './django-settings'

// What the REST framework takes for a body: parsers say it, of all views or of one.

const multipart = 'multipart/form-data'
const json = 'application/json'

const read: Record<string, string> = {
  ...each('JSONParser CamelCaseJSONParser ORJSONParser', json),
  MultiPartParser: multipart,
  FormParser: formType,
  FileUploadParser: 'application/octet-stream',
}

/** A body that is said to be JSON comes as the parsers of its view want it, and a file never comes in JSON. */
export function noteParsers({ contract, tracer }: Reading, view: Value, module: Module): void {
  const { body, bodyTypes } = contract
  if (!bodyTypes.has(json)) return
  const mark =
    view.is === 'function'
      ? view.code.marks.find(({ name }) => /(?:^|\.)parser_classes$/.test(name))
      : undefined
  // The first source that says something wins: the decorator of a function, the attribute of a
  // class, then the settings.
  const said =
    (mark?.args[0] && tracer.evaluate(mark.args[0].value, module.scope)) ??
    (view.is === 'type' ? attribute(tracer, view, 'parser_classes') : undefined) ??
    membersOf(settingsOf(tracer)).get('DEFAULT_PARSER_CLASSES')
  const types = itemsOf(said).flatMap((one) => {
    const parser = classNamed(tracer, one, module)
    const names = [nameOf(parser), ...(parser.is === 'type' ? basesOf(tracer, parser) : [])]
    // The parser's own name is tried before its bases, and each parser adds at most one type; one
    // that matches nothing adds none.
    return names.flatMap((name) => read[name.split('.').at(-1)!] ?? []).slice(0, 1)
  })
  const schemas = schemasOf(tracer)
  const { properties } = sentFor(schemas.resolved(schemas.ofInput(body)))
  const hasFile = Object.values(recordOf(properties)).some((one) => {
    const part = sentFor(recordOf(one))
    return part.format === 'binary' || recordOf(part.items).format === 'binary'
  })
  // Past this line `types[0]` exists unless there is a file. `[FormParser, MultiPartParser]`
  // without a file gives the form type, as the first listed.
  if (!hasFile && (types.length === 0 || types.includes(json))) return
  bodyTypes.delete(json)
  bodyTypes.add(hasFile ? multipart : types[0]!)
}
