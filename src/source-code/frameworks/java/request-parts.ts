import { type Knowledge, methodsOf, type Native } from '../../program/natives'
import { plainTextOf, unknown } from '../../program/values'
import { each } from '../../types/basics'

// Requests hand out their headers, cookies and parameters as things of their own, which are asked by name.

type Place = 'query' | 'path' | 'header' | 'cookie'

const all =
  (place: Place): Native =>
  ({ tracer }) => ({ is: 'input', input: tracer.contract[place] })

const named =
  (place: Place): Native =>
  ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    return name === undefined ? unknown : { is: 'input', input: tracer.contract[place].get(name) }
  }

export const requestParts: Knowledge['calls'] = {
  // JAX-RS
  'UriInfo.getQueryParameters': all('query'),
  'UriInfo.getPathParameters': all('path'),
  // Spring without servlets
  'ServerHttpRequest.getHeaders': all('header'),
  'ServerHttpRequest.getCookies': all('cookie'),
  'ServerRequest.headers': all('header'),
  'ServerRequest.cookies': all('cookie'),
  // Micronaut
  'HttpRequest.getParameters': all('query'),
  'HttpRequest.getHeaders': all('header'),
  'HttpRequest.getCookies': all('cookie'),
  // What has been handed out has headers only where somebody asks for one.
  ...methodsOf(['input'], {
    ...each('getHeaderString getRequestHeader firstHeader', named('header')),
    getRequestHeaders: all('header'),
    getCookies: all('cookie'),
    // `request.getCookies().get("visitor").getValue()`
    getValue: ({ self }) => self,
  }),
}
