/** A switch such as `ESC [ ? 1049 h`, or `ESC c`, which sets all of them back. */
const switches = /\x1b(?:c|\[\?([\d;]+)([hl]))/g
/** What is on in a terminal that begins anew: lines wrap, and the cursor shows. */
const onAtFirst = new Set(['7', '25'])
const unfinishedSwitch = /\x1b(?:\[(?:\?[\d;]*)?)?$/

/**
 * How the programs in a terminal want it to behave: on the screen that a full-screen program has for itself, with or
 * without the mouse. They say it once, and a page that comes later must know it, too.
 */
export class TerminalModes {
  readonly #modes = new Map<string, string>()
  #unfinished = ''

  read(data: string): void {
    const text = this.#unfinished + data
    this.#unfinished = unfinishedSwitch.exec(text.slice(-32))?.[0] ?? ''
    for (const [, names, state] of text.matchAll(switches)) {
      if (names) for (const name of names.split(';')) this.#modes.set(name, state!)
      else this.#modes.clear()
    }
  }

  /** What tells a terminal that begins anew. */
  toString(): string {
    return Array.from(this.#modes, ([name, state]) => `\x1b[?${name}${state}`).join('')
  }

  /** What takes back all that a program has left behind, since it was killed. */
  undone(): string {
    const first = (name: string) => (onAtFirst.has(name) ? 'h' : 'l')
    return Array.from(this.#modes)
      .filter(([name, state]) => state !== first(name))
      .map(([name]) => `\x1b[?${name}${first(name)}`)
      .join('')
  }
}
