/*
 * Reads the JSON of a Postman collection into one flat list of requests, with tags that remember
 * the folders. The walk goes depth first and hands each folder's tag, auth, scripts and settings
 * down to what lies in it, so a request comes out with everything it inherits. Variables, tags and
 * requests gather in collections shared by the whole walk. Variables have to be defined before the
 * auth and the requests that refer to them are read, which fixes the order of the calls.
 */
import { isRecord, type JsonObject } from '../../../base/record'
import { isSecretValue } from '../../../base/secret-name'
import { uniqueName } from '../../../base/unique-name'
import { withoutSecrets } from '../../secrets/without-secrets'
import { expandVariables } from '../expand-variables'
import { withForm } from '../form-in-text'
import type {
  SourceApi,
  SourceAuth,
  SourceRequest,
  SourceResponse,
  SourceScripts,
  SourceSettings,
  SourceVariable,
} from '../source-api'
import type { Warnings } from '../warnings'
import { readAuth } from './read-auth'
import { readBody } from './read-body'
import { fieldsOf, recordsOf, textOf } from './read-fields'
import { readUrl } from './read-url'

interface Folder {
  tag?: string
  /**
   * Undefined where no folder around it nor the collection says anything, null where one of them
   * asks for no auth.
   */
  auth?: SourceAuth | null
  /** Those of the folders around it first. */
  scripts: NamedScripts[]
  settings?: SourceSettings | undefined
}

interface NamedScripts extends SourceScripts {
  /**
   * Heads the script in a comment once several are joined.
   */
  owner: string
}

/** A collection of format 2.0 or 2.1, with everything that lies in its folders. */
export function readCollection(text: string, warnings: Warnings): SourceApi {
  const collection: unknown = JSON.parse(text)
  if (!isRecord(collection)) throw new Error('This is no Postman collection.')
  const info = isRecord(collection.info) ? collection.info : {}
  const ownVariables = new Map<string, SourceVariable>()
  // Holds just the values that may be filled in. Secret and empty ones stay out, so their
  // references remain in braces, while ownVariables lists them all.
  const variables = new Map<string, string>()
  const define = (given: unknown) => {
    for (const variable of readVariables(given)) {
      // The first definition holds across the collection: its own variables come before those of
      // folders, and outer folders before inner ones. Within a single list it is the later one,
      // which readVariables has settled by then.
      if (ownVariables.has(variable.name)) continue
      ownVariables.set(variable.name, variable)
      if (variable.value && !variable.secret) variables.set(variable.name, variable.value)
    }
  }
  define(collection.variable)
  const tags = new Map<string, JsonObject>()
  const requests: SourceRequest[] = []

  const scriptsOf = (holder: JsonObject, name: unknown): NamedScripts[] => {
    const scripts = readScripts(holder)
    return scripts ? [{ ...scripts, owner: textOf(name).trim() }] : []
  }
  const read = (items: unknown, folder: Folder) => {
    for (const [order, item] of recordsOf(items).entries()) {
      // An item with both a request and a list of items is read as both. The order is its place
      // among its siblings, counted over requests and folders alike.
      if (item.request !== undefined) requests.push({ ...readItem(item, folder, variables, warnings), order })
      if (!Array.isArray(item.item)) continue
      // Has to come before the folder's auth and items are read, as both may refer to these
      // variables.
      define(item.variable)
      const auth = readAuth(item.auth, variables)
      read(item.item, {
        tag: addTag(item, order, folder.tag, tags),
        auth: auth === undefined ? folder.auth : auth,
        scripts: [...folder.scripts, ...scriptsOf(item, item.name)],
        settings: readSettings(item, folder.settings),
      })
    }
  }
  const auth = readAuth(collection.auth, variables)
  read(collection.item, {
    auth,
    scripts: scriptsOf(collection, info.name),
    settings: readSettings(collection),
  })

  return {
    title: textOf(info.name).trim() || 'Postman Collection',
    description: textOf(info.description),
    version: readVersion(info.version),
    tags: [...tags.values()],
    requests,
    auth,
    variables: [...ownVariables.values()],
  }
}

/** Those of the folders around it hold, unless it says otherwise. */
function readSettings(
  { protocolProfileBehavior: given }: JsonObject,
  outer?: SourceSettings,
): SourceSettings | undefined {
  // Values of the wrong type are passed over and the outer ones stay. With { followRedirects:
  // false, maxRedirects: 5 } outside and maxRedirects 2 here, the result is { followRedirects:
  // false, maxRedirects: 2 }.
  const { followRedirects, maxRedirects, strictSSL, disableCookies } = isRecord(given) ? given : {}
  const settings = {
    ...outer,
    ...(typeof followRedirects === 'boolean' && { followRedirects }),
    ...(typeof maxRedirects === 'number' && { maxRedirects }),
    ...(typeof strictSSL === 'boolean' && { strictSSL }),
    ...(typeof disableCookies === 'boolean' && { disableCookies }),
  }
  return Object.keys(settings).length > 0 ? settings : undefined
}

function readScripts({ event }: JsonObject): SourceScripts | undefined {
  // A script may be one text or a list of lines; flat() makes a list of either. Several scripts
  // for the same event follow each other in one text.
  const textsFor = (when: string) =>
    recordsOf(event)
      .filter(({ listen, disabled }) => listen === when && !disabled)
      .map(({ script }) => (isRecord(script) ? [script.exec].flat().map(textOf).join('\n') : ''))
      .join('\n')
      .trim()
  const scripts = { before: textsFor('prerequest'), after: textsFor('test') }
  return scripts.before || scripts.after ? scripts : undefined
}

/** One script after the other, each with names of its own. */
function joinedScripts(all: readonly NamedScripts[]): SourceScripts | undefined {
  const joined = (when: keyof SourceScripts) => {
    const texts = all.filter((scripts) => scripts[when])
    // A single script stays as it is. From two on, each gets a block, so that a "const id" in both
    // the folder's and the request's script doesn't clash.
    if (texts.length < 2) return texts[0]?.[when] ?? ''
    // Blanks in the owner's name are folded, since a line break would carry the rest of it out of
    // the comment and into the code.
    return texts
      .map((scripts) => `// ${scripts.owner.replace(/\s+/g, ' ')}\n{\n${scripts[when]}\n}`)
      .join('\n\n')
  }
  const scripts = { before: joined('before'), after: joined('after') }
  return scripts.before || scripts.after ? scripts : undefined
}

/** Each name once: of two, the later one holds. */
function readVariables(given: unknown): SourceVariable[] {
  const found = recordsOf(given)
    .filter(({ disabled }) => !disabled)
    .map(({ key, id, value, type }) => {
      const name = textOf(key ?? id).trim()
      const text = String(value ?? '')
      return { name, value: text, secret: type === 'secret' || isSecretValue(name, text) }
    })
  // The Map keeps the place of the first and the value of the last: a=1, b=2, a=3 gives a=3, b=2.
  // Variables without a name are dropped.
  return [...new Map(found.filter(({ name }) => name).map((variable) => [variable.name, variable])).values()]
}

/** Two folders may share a name in the collection, but not in the document. */
function addTag(
  { name, description }: JsonObject,
  order: number,
  parent: string | undefined,
  tags: Map<string, JsonObject>,
): string {
  const shown = textOf(name).trim() || 'Folder'
  // A nested "Pets" whose name is taken becomes "Shop / Pets" inside "Shop"; one at the top has no
  // parent to add. uniqueName settles what still collides.
  const wanted = parent !== undefined && tags.has(shown) ? `${parent} / ${shown}` : shown
  const unique = uniqueName(wanted, (tag) => tags.has(tag), ' ')
  const about = withoutSecrets(textOf(description))
  // A folder is entered before its items are read, so a parent precedes its children in the list
  // of tags.
  tags.set(unique, {
    name: unique,
    ...(unique !== shown && { 'x-displayName': shown }),
    ...(about && { description: about }),
    ...(parent !== undefined && { parent }),
    'x-order': order,
  })
  return unique
}

function readItem(
  item: JsonObject,
  folder: Folder,
  variables: ReadonlyMap<string, string>,
  warnings: Warnings,
): SourceRequest {
  // A request may be a mere text, which is then its URL; the method falls back to GET.
  const request: JsonObject = isRecord(item.request) ? item.request : { url: item.request }
  const auth = readAuth(request.auth, variables)
  const effective = auth === undefined ? folder.auth : auth
  const name = textOf(item.name).trim()
  const description = textOf(request.description) || textOf(item.description)
  const headers = fieldsOf(request.header)
  const own = readScripts(item)
  // Runs from the outside in: the collection's scripts, those of the folders, then the request's
  // own.
  const scripts = joinedScripts([...folder.scripts, ...(own ? [{ ...own, owner: name }] : [])])
  const settings = readSettings(item, folder.settings)
  // withForm needs the headers and the body together, so it gets the finished request.
  return withForm({
    ...(name && { name }),
    ...(description && { description }),
    ...(folder.tag && { folder: folder.tag }),
    method: expandVariables(textOf(request.method), variables).trim() || 'GET',
    ...readUrl(request.url),
    headers,
    body: readBody(request.body, name, warnings),
    auth: effective,
    ...(scripts && { scripts }),
    ...(settings && { settings }),
    responses: recordsOf(item.response).map(readResponse),
  })
}

function readResponse(response: JsonObject): SourceResponse {
  // A missing code becomes NaN and leaves the status out; the text "200" counts as 200.
  const status = Number(response.code)
  return {
    name: textOf(response.name) || textOf(response.status),
    ...(Number.isInteger(status) && { status }),
    headers: fieldsOf(response.header),
    text: textOf(response.body),
  }
}

function readVersion(version: unknown): string {
  if (!isRecord(version)) return textOf(version)
  // { major: 1, minor: 2 } gives "1.2.0".
  return [version.major, version.minor, version.patch].map((part) => part ?? 0).join('.')
}
