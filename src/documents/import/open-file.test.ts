// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import { importAndTell } from './import-and-tell'
import { openFile } from './open-file'

vi.mock('./import-and-tell', () => ({ importAndTell: vi.fn() }))

it('lets the window hear what was chosen, which finds out where the files lie', () => {
  const heard = vi.fn()
  window.addEventListener('change', heard, { capture: true, once: true })
  const click = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(() => {})
  openFile()
  const chooser = click.mock.contexts[0] as HTMLInputElement

  chooser.dispatchEvent(new Event('change', { bubbles: true }))

  expect(heard).toHaveBeenCalledOnce()
  expect(importAndTell).toHaveBeenCalledOnce()
  expect(document.querySelector('input')).toBeNull()
})
