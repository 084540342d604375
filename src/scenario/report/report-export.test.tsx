// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import { i18n } from '../../locales/i18n'
import { buildScenarioReportHtml } from '../model/report/report-html'
import type { ScenarioReport } from '../model/run/scenario-report'
import { languageNamed } from './language-named'
import type { ReportJob } from './report.worker'
import { ReportExportDialog } from './report-export-dialog'
import { resolveReportLanguage, useReportExportStore } from './report-export-store'
import { reportFileName } from './report-file'

const { downloadText, writing } = vi.hoisted(() => ({
  downloadText: vi.fn(),
  /** How long it takes to write a report. */
  writing: { done: Promise.resolve() },
}))
vi.mock('../../platform/files/download', () => ({ downloadText }))
vi.mock('./write-report', () => ({
  async writeReport({ report, language }: ReportJob) {
    await writing.done
    return buildScenarioReportHtml(report, language)
  },
}))

afterEach(cleanup)

const report: ScenarioReport = {
  name: 'Checkout / Refund',
  status: 'passed',
  summary: { total: 0, passed: 0, failed: 0, errors: 0, skipped: 0, passRate: 0, durationMs: 0 },
  variables: {},
  steps: [],
}

test.each([
  ['Checkout / Refund', 'Checkout_-_Refund-report.html'],
  ['  ', 'scenario-report.html'],
  ['???', 'export-report.html'],
])('the report of "%s" becomes %s', (name, filename) => {
  expect(reportFileName({ ...report, name })).toBe(filename)
})

test('the dialog proposes the language of the conversation, else that of the interface', () => {
  const language = vi.spyOn(i18n, 'language', 'get')
  for (const [preferred, ui, proposed] of [
    ['ja', 'en-US', 'ja-JP'],
    ['auto', 'zh-TW', 'zh-TW'],
    [undefined, 'it-IT', 'en-US'],
    ['pt', 'de-DE', 'pt-BR'],
  ] as const) {
    language.mockReturnValue(ui)
    expect(resolveReportLanguage(preferred)).toBe(proposed)
  }
  language.mockReturnValue('de-DE')
  for (const [typed, meant] of [
    [' ja ', 'ja-JP'],
    ['Japanese', 'ja-JP'],
    ['日本語', 'ja-JP'],
    ['japanisch', 'ja-JP'],
    ['Chinese (Traditional)', 'zh-TW'],
    ['Dutch', undefined],
    ['', undefined],
  ] as const) {
    expect(languageNamed(typed), typed).toBe(meant)
  }
  language.mockRestore()
})

test('a language without reports is named before anything is saved', async () => {
  await i18n.loadLanguages('de-DE')
  const user = userEvent.setup()
  render(<ReportExportDialog />)
  const assertions = [{ name: 'Created', passed: false, error: 'Expected 201, got 500' }]
  const steps = [{ index: 0, ref: 'POST /pets', name: 'Add', status: 'failed' as const, assertions }]
  act(() => useReportExportStore.getState().openExport({ ...report, steps }, 'fr'))
  expect(screen.getByRole<HTMLInputElement>('radio', { name: 'Français' }).checked).toBe(true)
  await user.click(screen.getByRole('radio', { name: 'Other language' }))
  const save = screen.getByRole<HTMLButtonElement>('button', { name: 'Export HTML' })
  expect(save.disabled).toBe(true)
  await user.keyboard('Dutch')
  expect(screen.getByRole('alert').textContent).toBe(
    'There are no reports in "Dutch". This one will be in English.',
  )
  await user.clear(screen.getByRole('textbox'))
  await user.keyboard('german')
  expect(screen.queryByRole('alert')).toBeNull()
  await user.click(save)
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  expect(downloadText.mock.lastCall?.[1]).toContain('<html lang="de-DE">')
  expect(downloadText.mock.lastCall?.[1]).toContain('Erwartet: 201, erhalten: 500')
})

test('what is no report is not saved, and the dialog says so', async () => {
  downloadText.mockClear()
  render(<ReportExportDialog />)
  act(() => useReportExportStore.getState().openExport({} as ScenarioReport))
  await userEvent.click(screen.getByRole('button', { name: 'Export HTML' }))
  expect((await screen.findByRole('alert')).textContent).toContain('Could not export the report.')
  expect(downloadText).not.toHaveBeenCalled()
  await userEvent.click(screen.getByRole('button', { name: 'Cancel' }))
  expect(useReportExportStore.getState().report).toBeNull()
})

test('a report that was given up is not saved, and closes no other', async () => {
  downloadText.mockClear()
  let finish = () => {}
  writing.done = new Promise((resolve) => (finish = resolve))
  render(<ReportExportDialog />)
  const { openExport } = useReportExportStore.getState()
  act(() => openExport(report))
  await userEvent.click(screen.getByRole('button', { name: 'Export HTML' }))
  await userEvent.click(screen.getByRole('button', { name: 'Cancel' }))
  act(() => openExport({ ...report, name: 'Another' }))
  await act(async () => finish())
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(useReportExportStore.getState().report?.name).toBe('Another')
  expect(downloadText).not.toHaveBeenCalled()
  await userEvent.click(screen.getByRole('button', { name: 'Export HTML' }))
  await vi.waitFor(() => expect(downloadText.mock.lastCall?.[0]).toBe('Another-report.html'))
})
