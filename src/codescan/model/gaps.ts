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

/** What stays open where nothing in the code proves a part of a contract. */
export const gapOfUnproven = {
  path: 'path-dynamic',
  signIn: 'auth-unknown',
  parameters: 'query-unknown',
  body: 'body-schema-unknown',
  responses: 'response-schema-unknown',
} as const satisfies Record<string, GapCode>

/** The text that names a gap; undefined for a code that no text names. */
export const gapLabelKey = (code: string) =>
  isGapCode(code) ? (`codeScan.gap_${code.replaceAll('-', '_')}` as GapLabelKey) : undefined

const isGapCode = (code: string): code is GapCode => (gapCodes as readonly string[]).includes(code)

type Underscored<Text extends string> = Text extends `${infer Start}-${infer Rest}`
  ? `${Start}_${Underscored<Rest>}`
  : Text
type GapLabelKey = `codeScan.gap_${Underscored<GapCode>}`
