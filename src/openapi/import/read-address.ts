import { fillBraces, findBraces, inBraces, namePattern } from '../../base/names-in-braces'
import { uniqueName } from '../../base/unique-name'
import type { Server } from '../document'
import { isRandom } from '../secrets/made-up'
import { removed } from '../secrets/stand-in'
import { publicText } from '../secrets/text'
import { expandVariables } from './expand-variables'
import type { SourceField } from './source-api'
import { standInAddress } from './stand-in-address'

export interface Address {
  /** Absent for a URL that begins with its path. */
  server?: Server
  /** With {name} for what varies. */
  path: string
  /** A value for each {name} of the path, in their order. */
  pathValues: SourceField[]
  /** The URL holds a user name or a password. */
  hasUser: boolean
}

const scheme = new RegExp(`^(?:[a-z][a-z\\d+.-]*|${namePattern})://`, 'i')

export function readAddress(
  url: string,
  variables: ReadonlyMap<string, string>,
  given: readonly SourceField[] = [],
): Address {
  const target = url.trim()
  const { base, path } = splitBase(target, variables)
  const expanded = expandVariables(base, variables).replace(/[?#].*$/s, '')
  const withScheme =
    expanded && !scheme.test(expanded) && findBraces(expanded)[0]?.from !== 0
      ? `http://${expanded}`
      : expanded
  const open = withScheme.replace(/^([^/]*\/\/)[^/]*@/, '$1')
  return {
    ...(open && { server: serverAt(open.replace(/\/+$/, '')) }),
    ...readPath(withPieces(path, variables), withScheme, variables, given),
    hasUser: open !== withScheme,
  }
}

/** "{{baseUrl}}/pets" begins with a whole server, "{{host}}:80/pets" only with a piece of one. */
function splitBase(target: string, variables: ReadonlyMap<string, string>): { base: string; path: string } {
  const [first] = findBraces(target)
  const rest = target.slice(first?.to)
  if (first?.from === 0 && (/^(?:\/(?!\/)|$)/.test(rest) || variables.get(first.name)?.endsWith('/'))) {
    return { base: inBraces(first.name), path: rest }
  }
  if (target.startsWith('/') && !target.startsWith('//')) return { base: '', path: target }
  const start = scheme.exec(target)?.[0] ?? (target.startsWith('//') ? '//' : '')
  const slash = target.indexOf('/', start.length)
  return slash < 0 ? { base: target, path: '' } : { base: target.slice(0, slash), path: target.slice(slash) }
}

/** What a variable without a value stands for is up to whoever uses the document. */
function serverAt(url: string): Server {
  const variables: Server['variables'] = {}
  const template = fillBraces(url, (name, written) => {
    variables[name] = { default: url === written ? standInAddress : name }
    return `{${name}}`
  })
  return Object.keys(variables).length > 0 ? { url: template, variables } : { url: template }
}

const uniqueId = /^(?:[\da-f]{24,64}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i

/** Known wherever it stands; "getUserByIdV2" is a word with a number behind it. */
const isUnique = (segment: string): boolean =>
  uniqueId.test(segment) || (/\d.*\d/.test(segment) && !/[{}<>:]/.test(segment) && isRandom(segment))

/** What follows a plural names one of many: "4711", "ABC-123", "ann@shop.test". "v1" and "top10" don't. */
const oneOfMany = /^(?:\d+|(?!v\d)(?=(?:\D*\d){3})[\w-]+|[^\s{}<>:]+@[^\s{}<>:]+)$/

/** ":id", "<id>", "{{id}}" and "{id}", or a brace that belongs to none of them */
const templates = new RegExp(`^:([\\w-]+)|^<([\\w -]+)>$|(${namePattern})|\\{([^{}]+)\\}|[{}]`, 'g')

function readPath(
  text: string,
  server: string,
  variables: ReadonlyMap<string, string>,
  given: readonly SourceField[],
): Pick<Address, 'path' | 'pathValues'> {
  const pathValues: SourceField[] = []
  const add = (wanted: string, value = '') => {
    const isTaken = (name: string) => pathValues.some((field) => field.name === name)
    const name = uniqueName(wanted.replace(/^\$|[{}]/g, '') || 'value', isTaken, '')
    pathValues.push({ ...given.find((field) => field.name === wanted), name, value })
    return `{${name}}`
  }
  // Some secrets are known only by the whole address.
  const open = publicText(server + text).split('/')
  const segments = text.split('/').map((segment, index, all) => {
    if (open.at(index - all.length)?.includes(removed)) return add('token')
    if (isUnique(segment) || (/[a-z]s$/i.test(all[index - 1] ?? '') && oneOfMany.test(segment))) {
      return add('id', segment)
    }
    const template = segment.replace(templates, (match, ...names: (string | undefined)[]) => {
      const name = names
        .slice(0, 4)
        .find(Boolean)
        ?.replace(/^\{\{|\}\}$/g, '')
        .trim()
      if (name === undefined) return encodeURIComponent(match)
      return add(name, given.find((field) => field.name === name)?.value ?? variables.get(name))
    })
    return template.replace(/[\s?#]/g, encodeURIComponent)
  })
  const path = segments.join('/')
  return { path: path.startsWith('/') ? path : `/${path}`, pathValues }
}

/** A variable with a slash stands for a piece of the path, which may hold others. */
const withPieces = (path: string, variables: ReadonlyMap<string, string>): string =>
  fillBraces(path, (name, written) =>
    variables.get(name)?.includes('/')
      ? expandVariables(written, variables).replace(/^\/|\/$/g, '')
      : undefined,
  )

/** The pairs of a query or of a form in its text form. */
export const readPairs = (text: string): SourceField[] =>
  text
    .split('&')
    .filter(Boolean)
    .map((pair) => {
      const [, name = '', value = ''] = /^([^=]*)=?(.*)$/s.exec(pair)!
      return { name: decoded(name), value: decoded(value) }
    })

export function decoded(text: string): string {
  const spaced = text.replaceAll('+', ' ')
  return textInCodes(spaced) ?? spaced
}

/** Undefined where a code is only half there, or no letter of UTF-8: written anew, it would be another. */
export function textInCodes(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}
