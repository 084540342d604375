import { escapeHtml } from '../../../base/escape-html'

/** A piece of a page, ready to stand in it. */
export class Html {
  constructor(readonly text: string) {}
}

type Inserted = Html | string | number | undefined | false | readonly Html[]

/** Writes a piece of a page: whatever is inserted is text, unless it is such a piece itself. */
export const html = (parts: TemplateStringsArray, ...inserted: Inserted[]): Html =>
  new Html(String.raw({ raw: parts }, ...inserted.map(written)))

function written(value: Inserted): string {
  if (value === undefined || value === false) return ''
  if (value instanceof Html) return value.text
  return typeof value === 'object' ? value.map(({ text }) => text).join('') : escapeHtml(String(value))
}
