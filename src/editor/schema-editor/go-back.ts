import { editor, type IDisposable, KeyCode, KeyMod, type Position } from '../monaco/monaco'

/** Closer places are in sight. */
const nearby = 10
const mostPlaces = 50

/** After a jump, to a component or to a problem say, there is a way back to where one came from, and forward again. */
export function addWayBack(instance: editor.IStandaloneCodeEditor): IDisposable {
  const { CursorChangeReason } = editor
  const past: Position[] = []
  const future: Position[] = []
  let last = instance.getPosition()
  let isGoing = false

  const moves = instance.onDidChangeCursorPosition(({ position, reason, source }) => {
    const before = last
    last = position
    const isJump = reason === CursorChangeReason.Explicit || reason === CursorChangeReason.NotSet
    // Who asked to be taken somewhere expects the way back however short it is.
    const shortest = source === 'api' ? 1 : nearby
    if (isGoing || !isJump || !before || Math.abs(before.lineNumber - position.lineNumber) < shortest) return
    past.push(before)
    if (past.length > mostPlaces) past.shift()
    future.length = 0
  })
  const go = (from: Position[], to: Position[]) => () => {
    const place = from.pop()
    if (!place) return
    to.push(instance.getPosition()!)
    isGoing = true
    instance.setPosition(place)
    isGoing = false
    instance.revealPositionInCenterIfOutsideViewport(place)
  }
  const { Alt } = KeyMod
  const actions = [
    { id: 'schema-editor-go-back', label: 'Go Back', key: KeyCode.LeftArrow, run: go(past, future) },
    { id: 'schema-editor-go-forward', label: 'Go Forward', key: KeyCode.RightArrow, run: go(future, past) },
  ].map(({ key, ...action }, index) =>
    instance.addAction({
      ...action,
      keybindings: [Alt | key],
      contextMenuGroupId: 'navigation',
      contextMenuOrder: 2 + index,
    }),
  )
  return {
    dispose() {
      for (const part of [moves, ...actions]) part.dispose()
    },
  }
}
