/** Pages of the workspace that a button of the assistant may open. */
export const buttonRoutes = ['/spec', '/test', '/docs', '/mock', '/models'] as const

/** What a button of the assistant may do; it never names a function, an address or a file. */
export const buttonActions = [
  'design.extend',
  'design.yaml',
  'test.single',
  'debug.open',
  'scenario.plan',
  'scenario.run',
  'docs.open',
  'docs.generate',
  'docs.download',
  'report.download',
  'ci.guide',
  'datamodel.open',
  'mock.start',
  'terminal.open',
  'terminal.run',
] as const
export type ButtonAction = (typeof buttonActions)[number]

export type RouteButton = { label: string; route: (typeof buttonRoutes)[number] }

export type SemanticButton = {
  label: string
  action: ButtonAction
  /** Operations as "METHOD /path", in the order in which they are to run. */
  refs?: string[]
  goal?: string
  /** Of "terminal.run". */
  command?: string
  /** Of "docs.download". */
  format?: 'markdown' | 'html'
  /** Of "report.download": a language tag. */
  language?: string
  /** Of "ci.guide". */
  provider?: 'github' | 'gitlab' | 'jenkins'
}

export type ActionButton = RouteButton | SemanticButton
