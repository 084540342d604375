import type { JsonObject } from '../../../base/record'
import { binary } from '../../types/basics'

// The fields of a form that a handler goes through one by one, by the names that it compares:
//
//     while let Some(field) = form.next_field().await? {
//         match field.name() {
//             Some("title") => title = field.text().await?,
//             Some("image") => image = Some(field.bytes().await?),
//             _ => {}
//         }
//     }

const eachField =
  /\bSome\(\s*(?:mut\s+)?(\w+)\s*\)\)?\s*=\s*(?:\w+\s*\.\s*)+(?:next_field|try_next|next)\(\)/g

/** The text from a place to where its brackets close, with them. */
function blockAt(source: string, start: number): string {
  let depth = 0
  for (let at = start; at < source.length; at++) {
    if (/[{([]/.test(source[at]!)) depth++
    else if (/[})\]]/.test(source[at]!) && --depth === 0) return source.slice(start, at + 1)
  }
  return source.slice(start)
}

/** The next `{ … }` that stands in no other brackets: a condition may hold closures. */
function blockAfter(source: string, start: number): { at: number; block: string } {
  let depth = 0
  for (let at = start; at < source.length; at++) {
    if (source[at] === '{' && depth === 0) return { at, block: blockAt(source, at) }
    if (/[{([]/.test(source[at]!)) depth++
    else if (/[})\]]/.test(source[at]!)) depth--
  }
  return { at: source.length, block: '' }
}

interface Arm {
  pattern: string
  body: string
}

/** `{ "title" => …, Some("image") | Some("photo") => { … } }` */
function armsOf(block: string): readonly Arm[] {
  const arms: Arm[] = []
  let at = 1
  for (;;) {
    const arrow = block.indexOf('=>', at)
    if (arrow < 0) return arms
    const pattern = block.slice(at, arrow)
    const start = arrow + 2 + /^\s*/.exec(block.slice(arrow + 2))![0].length
    if (block[start] === '{') {
      const body = blockAt(block, start)
      at = start + body.length
      arms.push({ pattern, body })
      continue
    }
    let depth = 0
    for (at = start; at < block.length - 1 && !(depth === 0 && block[at] === ','); at++) {
      if (/[{([]/.test(block[at]!)) depth++
      else if (/[})\]]/.test(block[at]!)) depth--
    }
    arms.push({ pattern, body: block.slice(start, at) })
  }
}

const numbers: Record<string, JsonObject> = {
  bool: { type: 'boolean' },
  f32: { type: 'number' },
  f64: { type: 'number' },
}

/** What is done with a field says what is in it. */
function schemaOf(body: string, field: string, before: string): JsonObject {
  const isText = /\.text\(\)|from_utf8/.test(body)
  const isFile =
    /\.file_?name\(\)/.test(body) ||
    (!isText && (new RegExp(`\\b${field}\\b`).test(body) || !/\.text\(\)|from_utf8/.test(before)))
  const parsed = /\.parse::<\s*(bool|f32|f64|[iu](?:8|16|32|64|128|size))\s*>/.exec(body)?.[1]
  const one: JsonObject = isFile
    ? binary
    : parsed
      ? (numbers[parsed] ?? { type: 'integer' })
      : { type: 'string' }
  return /\.push\(/.test(body) ? { type: 'array', items: one } : one
}

/** `image.ok_or(Error::NoImage)?`, `let Some(image) = image else { … }`, `if title.is_empty() { return … }` */
function isNeeded(body: string, after: string): boolean {
  const kept = /(?:^|[\s{;])(\w+)\s*=(?![=>])\s*(?!.*\blet\b)/.exec(
    body.replaceAll(/\blet\s[^=]*=/g, ''),
  )?.[1]
  return (
    kept !== undefined &&
    new RegExp(
      `\\b${kept}\\s*(?:\\.\\s*as_\\w+\\(\\)\\s*)?\\.\\s*(?:ok_or|context|with_context)|=\\s*(?:\\([^)]*)?\\b${kept}\\b[^;={]*\\belse\\s*\\{|\\bif\\s[^{]*\\b${kept}\\s*\\.\\s*is_(?:none|empty)\\(\\)[^{]*\\{\\s*return\\b`,
    ).test(after)
  )
}

/** The form that code reads field by field, if all names of these are told. */
export function formIn(source: string): JsonObject | undefined {
  const properties: Record<string, JsonObject> = {}
  const required: string[] = []
  for (const found of source.matchAll(eachField)) {
    const field = found[1]!
    const { at: start, block: loop } = blockAfter(source, found.index + found[0].length)
    const after = source.slice(start + loop.length)
    const named = new RegExp(
      `let\\s+(?:Some\\()?(\\w+)\\)?\\s*(?::[^=]+)?=\\s*(?:match\\s+)?${field}\\s*\\.\\s*(?:name|content_disposition)\\b`,
      'g',
    )
    const names = Array.from(loop.matchAll(named), ([, name]) => name!)
    const asked = `(?:\\b${field}\\s*\\.\\s*name\\(\\)${names.map((name) => `|\\b${name}\\b`).join('')})`
    const rest = '(?:\\s*\\.\\s*(?:as_\\w+|unwrap\\w*|to_\\w+|clone)\\([^()]*\\))*'
    // `data.insert(name, …)`: whatever comes.
    if (
      new RegExp(`${asked}${rest}\\s*\\.\\s*(?:starts_with|ends_with|strip_\\w+)|insert\\(\\s*${asked}`).test(
        loop,
      )
    )
      return undefined
    const add = (name: string, body: string, before: string) => {
      properties[name] = schemaOf(body, field, before)
      if (isNeeded(body, after)) required.push(name)
    }
    for (const one of loop.matchAll(
      new RegExp(`${asked}${rest}\\s*==\\s*(?:Some\\(\\s*)?"([^"]+)"\\s*\\)?`, 'g'),
    ))
      add(one[1]!, blockAfter(loop, one.index + one[0].length).block, loop.slice(0, one.index))
    // `if let Some("image") = field.name() { … }`
    for (const one of loop.matchAll(new RegExp(`"([^"]+)"\\s*\\)?\\s*==?\\s*${asked}`, 'g')))
      add(one[1]!, blockAfter(loop, one.index + one[0].length).block, loop.slice(0, one.index))
    for (const one of loop.matchAll(new RegExp(`\\bmatch\\s+${asked}${rest}\\s*(?=\\{)`, 'g')))
      for (const { pattern, body } of armsOf(blockAt(loop, one.index + one[0].length)))
        for (const [, name] of pattern.matchAll(/"([^"]+)"/g)) add(name!, body, loop.slice(0, one.index))
  }
  if (Object.keys(properties).length === 0) return undefined
  return { type: 'object', properties, ...(required.length > 0 && { required }) }
}
