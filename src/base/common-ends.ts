/** Whole blocks are compared natively: a hundred times faster than unit by unit. */
const block = 8192

/** How many characters two texts have in common from their start. */
export function commonStart(a: string, b: string): number {
  const most = Math.min(a.length, b.length)
  let at = 0
  while (at + block <= most && a.slice(at, at + block) === b.slice(at, at + block)) at += block
  while (at < most && a.charCodeAt(at) === b.charCodeAt(at)) at++
  return at
}

/** How many characters, of `most`, two texts have in common before their end. */
export function commonEnd(a: string, b: string, most: number): number {
  const part = (text: string, from: number, to: number) => text.slice(text.length - to, text.length - from)
  let at = 0
  while (at + block <= most && part(a, at, at + block) === part(b, at, at + block)) at += block
  while (at < most && a.charCodeAt(a.length - 1 - at) === b.charCodeAt(b.length - 1 - at)) at++
  return at
}
