import { parseYaml } from '../parse-spec'

const plain = /^(?:"[^"\\]*"|(?!(?:true|false|null)$)[a-z/_$][\w/{}$.-]*)$/i

/** The name that the parser gives to the member with this key: "200" for 200. Undefined for what is no single key. */
export function keyName(source: string): string | undefined {
  if (plain.test(source)) return source.startsWith('"') ? source.slice(1, -1) : source
  try {
    return String(parseYaml(source) ?? null)
  } catch {
    return undefined
  }
}
