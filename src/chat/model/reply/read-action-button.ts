import { startOf } from '../../../base/clipped'
import { isFilled, isRecord, isText, type JsonObject } from '../../../base/record'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { isMethodToken } from '../../../openapi/path-item'
import {
  type ActionButton,
  type ButtonAction,
  buttonActions,
  buttonRoutes,
  type RouteButton,
  type SemanticButton,
} from '../action-buttons'

const mostRefs = 8

/** An operation that a model names, as "METHOD /path"; nothing for what names none. */
export type ReadRef = (value: unknown) => string | undefined

/** "get /pets" as "GET /pets". */
export const readRef: ReadRef = (value) => {
  const [, method, path] = (isText(value) && /^(\S+) (\S+)$/.exec(value.trim())) || []
  return isMethodToken(method) && path ? formatOperationRef(method, path) : undefined
}

/** A button as a model wrote it; nothing when it could do something that no button may. */
export function readActionButton(value: unknown, refOf = readRef): ActionButton | undefined {
  if (!isRecord(value) || !isFilled(value.label) || isText(value.route) === isText(value.action))
    return undefined
  const { label, route, action } = value
  if (isText(route)) {
    const known = buttonRoutes.find((each) => each === route)
    return known && ({ label, route: known } satisfies RouteButton)
  }
  const known = buttonActions.find((each) => each === action)
  const refs = readRefs(value.refs ?? [], refOf)
  const details = known && refs && detailsOf(known, value)
  return (
    details && {
      label,
      action: known,
      ...(refs.length > 0 && { refs }),
      ...(isFilled(value.goal) && { goal: startOf(value.goal, 500) }),
      ...details,
    }
  )
}

function readRefs(value: unknown, refOf: ReadRef): string[] | undefined {
  if (!Array.isArray(value) || value.length > mostRefs) return undefined
  const refs = value.map(refOf).filter((ref) => ref !== undefined)
  return refs.length === value.length ? refs : undefined
}

const wordOf = (value: unknown): string | undefined =>
  isText(value) ? value.trim().toLowerCase() : undefined

/** What only one action reads; nothing where that makes no sense. */
function detailsOf(
  action: ButtonAction,
  { command, format, language, provider }: JsonObject,
): Partial<SemanticButton> | undefined {
  switch (action) {
    case 'terminal.run':
      return isFilled(command) ? { command: startOf(command.trim(), 2000) } : undefined
    case 'docs.download': {
      const wanted = wordOf(format) ?? 'markdown'
      return wanted === 'markdown' || wanted === 'html' ? { format: wanted } : undefined
    }
    case 'report.download':
      return isFilled(language) ? { language: startOf(language.trim(), 48) } : {}
    case 'ci.guide': {
      const wanted = wordOf(provider)
      return { provider: wanted === 'gitlab' || wanted === 'jenkins' ? wanted : 'github' }
    }
    default:
      return {}
  }
}
