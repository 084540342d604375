// A server of Jetty may be put together in beans of Spring: which servlets it has, and where each of them stands.

const attribute = (bean: string, name: string) =>
  new RegExp(`\\bname="${name}"\\s+value="([^"]*)"`).exec(bean)?.[1]

interface ServletBean {
  start: string
  /** All that is said of what it is. */
  about: string
}

/** `<bean class="…ServletMapping">` names a `ServletHolder` and its addresses, below the path of the context around it. */
export function servletsOfBeans(text: string): ServletBean[] {
  if (!text.includes('.ServletMapping"')) return []
  const beans = text.split(/<bean\b/)
  const isOf = (type: string) => (bean: string) => new RegExp(`^[^>]*\\bclass="[\\w.]*\\.${type}"`).test(bean)
  const abouts = new Map(
    beans.flatMap((bean, at): [string, string][] =>
      // What it holds is the bean that follows.
      isOf('ServletHolder')(bean) ? [[attribute(bean, 'name') ?? '', bean + (beans[at + 1] ?? '')]] : [],
    ),
  )
  let context = ''
  return beans.flatMap((bean): ServletBean[] => {
    if (isOf('(?:ServletContextHandler|WebAppContext)')(bean)) context = attribute(bean, 'contextPath') ?? ''
    const name = isOf('ServletMapping')(bean) ? attribute(bean, 'servletName') : undefined
    const [, start] = /(?:<value>\s*|\bname="pathSpec"\s+value=")(\/[^*<"]*)\/\*/.exec(bean) ?? []
    if (name === undefined) return []
    return [{ start: `${context.replace(/\/$/, '')}${start ?? ''}`, about: abouts.get(name) ?? '' }]
  })
}
