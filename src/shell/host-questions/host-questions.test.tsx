// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import type { ShellQuestion } from '../../bridge/services/shell'
import { HostQuestions } from './host-questions'
import { useFolder } from './use-folder'
import { ancestors, isAbsolute, joinPath, parentPath, visibleEntries } from './visible-entries'
import { receiveQuestions } from './waiting-questions'

afterEach(cleanup)

test('each question of the host gets its own answer, one after the other', async () => {
  let ask = (_: ShellQuestion) => {}
  const answer = vi.fn(async () => {})
  vi.stubGlobal('shellApi', { onAsk: (listener: typeof ask) => (ask = listener), answer })
  receiveQuestions()
  render(<HostQuestions />)
  const question = (id: string): ShellQuestion => ({
    id,
    kind: 'confirm',
    title: 'hostQuestions.readFolder.title',
    text: 'hostQuestions.readFolder.text',
    accept: 'hostQuestions.readFolder.accept',
    values: { folder: `/home/${id}` },
  })
  act(() => {
    for (const id of ['one', 'two', 'three']) ask(question(id))
  })
  const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
  expect(screen.getByRole('alertdialog').textContent).toContain('/home/one')
  press('Read folder')
  expect(screen.getByRole('alertdialog').textContent).toContain('/home/two')
  press('Cancel')
  press('Close')
  await vi.waitFor(() => expect(answer).toHaveBeenCalledTimes(3))
  expect(answer.mock.calls).toEqual([
    ['one', []],
    ['two', null],
    ['three', null],
  ])
  expect(screen.queryByRole('alertdialog')).toBeNull()
})

test('a chooser begins where it was last, or where there is something, and shows what was asked for last', async () => {
  let finishSlow = () => {}
  const slow = new Promise<void>((resolve) => (finishSlow = resolve))
  const listFolder = vi.fn(async (path = '/home') => {
    if (path === '/slow') await slow
    return path === '/gone'
      ? { success: false, error: 'This folder does not exist.' }
      : { success: true, listing: { path, entries: [], places: [], parent: null } }
  })
  vi.stubGlobal('shellApi', { listFolder })
  localStorage.setItem('korrindal.file-chooser.folder', '/gone')
  const { result } = renderHook(() => useFolder(undefined, () => {}))
  const shown = () => [result.current.listing?.path, result.current.error]
  await act(async () => void (await result.current.whenShown()))
  expect(shown()).toEqual(['/home', undefined])
  await act(() => result.current.open('/gone'))
  expect(shown(), 'what was there stays').toEqual(['/home', 'This folder does not exist.'])
  await act(async () => {
    const first = result.current.open('/slow')
    await result.current.open('/work')
    finishSlow()
    await first
  })
  expect(shown()).toEqual(['/work', undefined])
  result.current.remember()
  expect(localStorage.getItem('korrindal.file-chooser.folder')).toBe('/work')
})

test('folders are found on every system, and only files that are wanted', () => {
  const paths = (path: string) => ancestors(path).map((each) => each.path)
  expect(paths('/home/ann')).toEqual(['/', '/home', '/home/ann'])
  expect(paths('C:\\Users\\ann')).toEqual(['C:\\', 'C:\\Users', 'C:\\Users\\ann'])
  expect(paths('\\\\nas\\team\\apis')).toEqual(['\\\\nas\\team\\', '\\\\nas\\team\\apis'])
  expect(['/', 'C:\\', '/home', 'C:\\Users'].map((folder) => joinPath(folder, 'a'))).toEqual([
    '/a',
    'C:\\a',
    '/home/a',
    'C:\\Users\\a',
  ])
  expect(['/a', 'c:/a', '\\\\nas', 'a/b', '~/a'].map(isAbsolute)).toEqual([true, true, true, false, false])
  expect([parentPath('/home/a'), parentPath('C:\\a'), parentPath('a')]).toEqual(['/home/', 'C:\\', undefined])

  const entry = (name: string, folder = false) => ({ name, path: name, folder, sizeBytes: 0, modifiedAt: 0 })
  const entries = [entry('b10.YAML'), entry('b9.yaml'), entry('c.txt'), entry('a', true)]
  const names = (wanted: string[] | 'folders-only') => visibleEntries(entries, wanted).map(({ name }) => name)
  expect(names(['yaml'])).toEqual(['a', 'b9.yaml', 'b10.YAML'])
  expect([names([]).length, names('folders-only')]).toEqual([4, ['a']])
})
