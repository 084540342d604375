/*
 * Feeds TerminalModes the same output in two pieces, cut at each place in turn, and expects the
 * same modes.
 */
import { expect, test } from 'vitest'
import { TerminalModes } from './terminal-modes'

test('a switch counts wherever the output is cut, and what a killed program left behind is taken back', () => {
  const output = 'a\x1b[?1049;1h\x1b[?25lb'
  for (let cut = 0; cut <= output.length; cut++) {
    const modes = new TerminalModes()
    modes.read(output.slice(0, cut))
    modes.read(output.slice(cut))
    expect(String(modes), `cut at ${cut}`).toBe('\x1b[?1049h\x1b[?1h\x1b[?25l')
    // The cursor shows at first, so 25 goes back to h, the others to l.
    expect(modes.undone()).toBe('\x1b[?1049l\x1b[?1l\x1b[?25h')
    modes.read('\x1b')
    modes.read('c')
    expect(String(modes), 'all set back').toBe('')
  }
})
