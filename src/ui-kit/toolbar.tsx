import type { ComponentProps, KeyboardEvent } from 'react'
import { controlsIn, stepByArrow } from './step-by-arrow'

interface ToolbarProps extends ComponentProps<'div'> {
  'aria-label': string
}

/** Buttons that are one stop of the Tab key together: arrow keys lead from one to the next. */
export const Toolbar = (props: ToolbarProps) => (
  <div role="toolbar" onKeyDownCapture={stepByArrow} onKeyDown={leaveByTab} {...props} />
)

/** Buttons may come and go, so none of them is passed over but while the key is pressed. */
function leaveByTab({ key, target, currentTarget }: KeyboardEvent<HTMLElement>) {
  const controls = controlsIn(currentTarget)
  if (key !== 'Tab' || !controls.includes(target as HTMLElement)) return
  const others = controls.filter((control) => control !== target && control.tabIndex === 0)
  for (const control of others) control.tabIndex = -1
  setTimeout(() => {
    for (const control of others) control.removeAttribute('tabindex')
  })
}
