import type { Servlet } from './java-servlets'

// A server of Jetty may be put together in beans of Spring: which servlets it has, and where each of them stands.

const valueOf = (bean: string, name: string) =>
  new RegExp(`\\bname="${name}"\\s+value="([^"]*)"`).exec(bean)?.[1]

/** `<bean class="…ServletMapping">` names a `ServletHolder` and its addresses, below the path of the context around it. */
export function servletsOfBeans(file: string, text: string): Servlet[] {
  if (!text.includes('.ServletMapping"')) return []
  const beans = text.split(/<bean\b/)
  const isOf = (type: string) => (bean: string) => new RegExp(`^[^>]*\\bclass="[\\w.]*\\.${type}"`).test(bean)
  const abouts = new Map(
    beans.flatMap((bean, at): [string, string][] =>
      // What it holds is the bean that follows.
      isOf('ServletHolder')(bean) ? [[valueOf(bean, 'name') ?? '', bean + (beans[at + 1] ?? '')]] : [],
    ),
  )
  let context = ''
  return beans.flatMap((bean): Servlet[] => {
    if (isOf('(?:ServletContextHandler|WebAppContext)')(bean)) context = valueOf(bean, 'contextPath') ?? ''
    const name = isOf('ServletMapping')(bean) ? valueOf(bean, 'servletName') : undefined
    const [, start] = /(?:<value>\s*|\bname="pathSpec"\s+value=")(\/[^*<"]*)\/\*/.exec(bean) ?? []
    if (name === undefined) return []
    return [{ file, start: `${context.replace(/\/$/, '')}${start ?? ''}`, about: abouts.get(name) ?? '' }]
  })
}
