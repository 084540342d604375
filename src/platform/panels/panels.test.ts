// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { openInTerminal, revealDocument } from '../../documents/document-location'
import { useDocumentStore } from '../../documents/use-document-store'
import { useBottomPanelStore } from './bottom-panel-store'
import { useTroubleshootStore } from './troubleshoot-store'

test('work that was done clears itself, but no newer work', () => {
  const assistant = useTroubleshootStore.getState
  assistant().setOpen(false)
  assistant().requestTroubleshoot('first')
  // Keeps the number of the first prompt, which the second request then makes out of date.
  const first = assistant().promptNonce
  assistant().requestTroubleshoot('second')
  // The number no longer matches, so the newer prompt has to survive.
  assistant().consumePrompt(first)
  expect(assistant()).toMatchObject({ open: true, prompt: 'second' })
  assistant().consumePrompt(assistant().promptNonce)
  expect(assistant().prompt).toBeNull()
})

test('a terminal that opens by itself takes no keys from who is writing, and a command gives way to the next', async () => {
  // Holds the getter and not a state, so each `panel()` reads the store as it is at that moment.
  const panel = useBottomPanelStore.getState
  const field = document.body.appendChild(document.createElement('textarea'))
  // The focused text area stands for somebody who writes; `openTab` looks at the focus when the
  // command is requested.
  field.focus()
  const first = panel().requestTerminalCommand('rm -r build')
  expect(panel().takesFocus).toBe(false)
  field.blur()
  const second = panel().requestTerminalCommand('ls')
  expect(panel()).toMatchObject({ takesFocus: true, pendingCommand: { text: 'ls' } })
  // The race takes the first promise only if it is settled already; otherwise the plain string
  // would win and the check would fail.
  expect(await Promise.race([first, 'It still waits.'])).toContain('Another command')
  panel().pendingCommand!.answer()
  expect(await second).toBeUndefined()
  // An answer alone does not remove the command from the store; that takes the number it was
  // given.
  panel().consumeTerminalCommand(panel().pendingCommand!.nonce)
  expect(panel().pendingCommand).toBeNull()
})

test('a terminal opens in the folder of a saved document only', async () => {
  const panel = useBottomPanelStore.getState
  // Starts from another tab, so that 'terminal' at the end proves a switch.
  panel().setActiveTab('console')
  const saved = {
    id: 'saved',
    name: '',
    value: '',
    path: '/my apis/a.yaml',
    hash: '',
    dirty: false,
    closed: false,
  }
  useDocumentStore.setState({ documents: [saved, { ...saved, id: 'new', path: null }] })
  const locateDocument = vi.fn(async () => ({ success: true, path: saved.path, dir: '/my apis' }))
  // No host is there yet, so even a document with a path can't be located.
  expect(await openInTerminal('saved')).toEqual({ ok: false })

  vi.stubGlobal('workspaceApi', {
    locateDocument,
    revealDocument: async () => Promise.reject(new Error('late')),
  })
  expect(await openInTerminal('new')).toEqual({ ok: false })
  expect(await revealDocument('saved')).toEqual({ ok: false, error: 'late' })
  const opening = openInTerminal('saved')
  // The folder is located asynchronously before the command is requested. The test then plays the
  // terminal and answers, as `opening` stays unsettled until somebody does.
  await vi.waitFor(() => expect(panel().pendingCommand).not.toBeNull())
  panel().pendingCommand!.answer()
  expect(await opening).toEqual({ ok: true, dir: '/my apis' })
  // The document without a path was turned down before the host was asked.
  expect(locateDocument.mock.calls).toEqual([['saved']])
  expect(panel()).toMatchObject({
    isCollapsed: false,
    activeTab: 'terminal',
    pendingCommand: { text: 'cd "/my apis"' },
  })
})
