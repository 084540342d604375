/** What a scan may leave open of an operation. */
export const gapCodes = [
  'path-dynamic',
  'path-param-untyped',
  'query-unknown',
  'header-unknown',
  'body-unknown',
  'body-schema-unknown',
  'response-unknown',
  'response-schema-unknown',
  'auth-unknown',
  'sse-events-unknown',
] as const

/** Stands where nothing is known of the answers, until something is. */
export const untoldResponse = {
  statusCode: 'default',
  description: 'The code does not say what it answers.',
}

export type GapCode = (typeof gapCodes)[number]

/** What may be open of each part of a contract. The first is told where nothing in the code proves that part. */
const gapsOf = {
  path: ['path-dynamic'],
  signIn: ['auth-unknown'],
  parameters: ['query-unknown', 'header-unknown'],
  body: ['body-schema-unknown', 'body-unknown'],
  responses: ['response-schema-unknown', 'response-unknown', 'sse-events-unknown'],
} as const satisfies Record<string, readonly GapCode[]>

export type ContractPart = keyof typeof gapsOf
export const contractParts = Object.keys(gapsOf) as ContractPart[]

/** The gaps with one for each of these parts. */
export const withOpen = (gaps: readonly string[], parts: readonly ContractPart[]): string[] => [
  ...gaps,
  ...[...new Set(parts)].flatMap((part) =>
    gapsOf[part].some((gap) => gaps.includes(gap)) ? [] : gapsOf[part][0],
  ),
]

/** The text that names a gap; undefined for a code that no text names. */
export const gapLabelKey = (code: string) =>
  isGapCode(code) ? (`codeScan.gap_${code.replaceAll('-', '_')}` as GapLabelKey) : undefined

const isGapCode = (code: string): code is GapCode => (gapCodes as readonly string[]).includes(code)

type Underscored<Text extends string> = Text extends `${infer Start}-${infer Rest}`
  ? `${Start}_${Underscored<Rest>}`
  : Text
type GapLabelKey = `codeScan.gap_${Underscored<GapCode>}`
