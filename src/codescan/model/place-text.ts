import type { CodePlace } from './records'

/** As editors and terminals name it: "src/app.ts:12" */
export const placeText = ({ file, line }: CodePlace): string => (line ? `${file}:${line}` : file)
