import type { Line } from '../line'

/** Whether the host can be reached. What is asked meanwhile waits, and so does what the host has to say. */
export function lineApi(line: Line) {
  return {
    isDown: () => line.isDown?.() ?? false,
    onChange: (callback: () => void) => line.listen('line:changed', callback),
  }
}
