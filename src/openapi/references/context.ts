/** Where in a document a value stands, as far as that decides what `$ref` means there. */
export type ReferenceContext =
  | 'document'
  | 'object'
  | 'schema'
  | 'response'
  | 'callback'
  | 'link'
  | 'example'
  // In these a member named "$ref" is a name or plain data.
  | 'literal'
  | 'paths'
  | 'components'
  | 'discriminator'
  | 'schemaMap'
  | 'objectMap'
  | 'responseMap'
  | 'namedResponseMap'
  | 'callbackMap'
  | 'linkMap'
  | 'exampleMap'

/**
 * In the contexts that fall to the default, `$ref` is no reference: in a `schemaMap` it may be a
 * property of that name. A context added to the type counts as such until it is listed here.
 */
export function allowsReference(context: ReferenceContext): boolean {
  switch (context) {
    case 'document':
    case 'object':
    case 'schema':
    case 'response':
    case 'callback':
    case 'link':
    case 'example':
      return true
    default:
      return false
  }
}

/** The context of the member `key` of a value that stands in `parent`; list elements are asked for by their index. */
export function referenceContext(parent: ReferenceContext, key: string, value: unknown): ReferenceContext {
  // Maps are settled before `memberContext` sees the key, because their keys are free names: a
  // property called "default" under `properties` is a schema, not a literal. For the same reason
  // "x-" marks no extension in them, so a header "x-rate" stays an object.
  switch (parent) {
    case 'literal':
      return 'literal'
    case 'callbackMap':
      return 'callback'
    case 'objectMap':
      return 'object'
    case 'callback':
    case 'paths':
      return key.startsWith('x-') ? 'literal' : 'object'
    case 'responseMap':
      return key.startsWith('x-') ? 'literal' : 'response'
    case 'namedResponseMap':
      return 'response'
    case 'schemaMap':
      return 'schema'
    case 'linkMap':
      return 'link'
    case 'exampleMap':
      return 'example'
    default:
      return key.startsWith('x-') ? 'literal' : memberContext(parent, key, value)
  }
}

function memberContext(parent: ReferenceContext, key: string, value: unknown): ReferenceContext {
  switch (key) {
    // `placesOf` doesn't descend into literals, so an `$anchor` within an `example` names nothing.
    case 'scopes':
    case 'security':
    case 'example':
    case 'default':
    case 'enum':
    case 'const':
    case 'dependentRequired':
      return 'literal'
    case 'mapping':
      return parent === 'discriminator' ? 'literal' : 'object'
    case 'requestBody':
      return parent === 'link' ? 'literal' : 'object'
    // A list works as a map too: its element "0" is asked for by that key and becomes an object.
    case 'parameters':
      return parent === 'link' ? 'literal' : 'objectMap'
    case 'value':
    case 'dataValue':
      return parent === 'example' ? 'literal' : 'object'
    case 'examples':
      // Under a schema or a response the examples are plain data, and so is any list; elsewhere
      // they are named example objects.
      return parent === 'schema' || parent === 'response' || Array.isArray(value) ? 'literal' : 'exampleMap'
    case 'links':
      return 'linkMap'
    case 'discriminator':
      return 'discriminator'
    case 'properties':
    case 'patternProperties':
    case '$defs':
    case 'definitions':
    case 'dependentSchemas':
    case 'allOf':
    case 'anyOf':
    case 'oneOf':
    case 'prefixItems':
    case 'schemas':
      return 'schemaMap'
    case 'schema':
    case 'itemSchema':
    case 'items':
    case 'additionalItems':
    case 'contains':
    case 'additionalProperties':
    case 'unevaluatedProperties':
    case 'unevaluatedItems':
    case 'propertyNames':
    case 'not':
    case 'if':
    case 'then':
    case 'else':
    case 'contentSchema':
      // `items` may be a list of schemas, whose indexes then serve as the keys of a map.
      return Array.isArray(value) ? 'schemaMap' : 'schema'
    case 'components':
      return 'components'
    case 'paths':
      return 'paths'
    case 'responses':
      // Directly under the document or its components the keys are names, so "x-error" is a
      // response there; in an operation it is an extension.
      return parent === 'components' || parent === 'document' ? 'namedResponseMap' : 'responseMap'
    case 'callbacks':
      return 'callbackMap'
    case 'additionalOperations':
    case 'webhooks':
    case 'content':
    case 'mediaTypes':
    case 'headers':
    case 'encoding':
    case 'variables':
    case 'requestBodies':
    case 'securitySchemes':
    case 'pathItems':
      return 'objectMap'
    default:
      // Unknown members are still walked, and a `$ref` in them counts.
      return 'object'
  }
}
