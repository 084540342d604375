/*
 * Command line of the tester: checks the options, reads the document, has it tested, writes the
 * reports and turns the result into an exit code. Whatever can be refused by its options or by the
 * document is refused before the test begins. Errors thrown on the way end in the one `catch` at
 * the bottom, which prints them and sets exit code 2. The language is settled early, since `say`
 * hands texts through unchanged until then.
 */
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { errorText } from '../../base/error-text'
import { isRecord } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import { formatOperationRef, parseOperationRef } from '../../openapi/operation-ref'
import { parseSpec } from '../../openapi/parse-spec'
import { findOperation } from '../../openapi/reading/operations'
import { wholeOf } from '../../openapi/reading/whole-document'
import { typedBaseUrl } from '../../request/model/request-url'
import { isReportLanguage, reportLanguages } from '../../scenario/model/report/report-languages'
import { failuresIn } from '../../scenario/model/run/sum-up'
import { withFilesBeside } from '../files-beside'
import { keepSecretsOutOfLog } from '../open-log'
import { secretsIn, type Wallet } from './credentials'
import { testDocument } from './test-document'
import type { Target } from './test-operation'
import { sayerIn } from './words'
import { type ReportFormat, reportFormats, writeReports } from './write-reports'

const languages = reportLanguages.map(({ code }) => code).join(', ')

const usage = `Tests every operation of an OpenAPI document against a server.

Usage: node specprobe.mjs [options]

  --spec FILE       the document, JSON or YAML (openapi.json)
  --server URL      the API's base URL; without it those of the document, and only requests that read
  --may-change REF  sends this request even if it may change or delete what was there before the test, such as
                    "PUT /settings"; may be given several times. With "all", the server belongs to the test alone
  --bearer TOKEN    sent with each request. Other users of this machine may read it; with --server,
                    the environment variable BEARER_TOKEN does the same and stays yours
  --format LIST     of ${reportFormats.join(', ')} (cli)
  --output FOLDER   for report.json and report.html (./specprobe-report)
  --language CODE   of the log and of report.html: ${languages} (en-US)
  --help

What the document's security schemes ask for is taken from the environment, with --server: for "apiKey" the value of
SPECPROBE_API_KEY, for one of the type "basic" a text such as name:password.

On the server the test changes and deletes only what it has made itself, and that it deletes again where the document
says how.

Ends with 0 when no test has failed, with 1 when one has failed, was refused, or could not be judged as the document
itself is wrong, and with 2 when nothing was tested.`

const text = { type: 'string' } as const
/**
 * `parseArgs` is strict unless told otherwise: an option that is not listed here, or a stray
 * argument, throws and so ends with 2.
 */
const options = {
  spec: text,
  server: text,
  bearer: text,
  format: text,
  output: text,
  language: text,
  'may-change': { type: 'string', multiple: true },
  help: { type: 'boolean', short: 'h' },
} as const

/** What nobody but a person reads, in the language asked for. */
let say = (text: string): string => text

async function main(): Promise<void> {
  const { values } = parseArgs({ options })
  if (values.help) return console.log(usage)
  const { language = 'en-US' } = values
  // This message itself is printed untranslated, as `say` is replaced only after the check.
  if (!isReportLanguage(language)) throw new Error(`--language takes ${languages}.`)
  say = sayerIn(language)
  const { spec = 'openapi.json', server, format = 'cli', output = './specprobe-report' } = values
  // An option left out is undefined and passes. An empty one, as from `--server "$URL"` with `URL`
  // unset, would be falsy below and count as no server at all.
  for (const name of ['server', 'bearer'] as const) {
    // Requests meant for a test server must not go to the document's own.
    if (values[name]?.trim() === '') throw new Error(`--${name} is empty: is its variable set in this job?`)
  }
  // One that lies in the environment by chance must not go to the document's own servers, either.
  const environment = server ? process.env : {}
  // `--bearer` wins over the environment. Without `--server` the environment is empty here, so
  // only a token given by option is left.
  const wallet: Wallet = { environment, bearer: values.bearer ?? environment.BEARER_TOKEN?.trim() }
  // Spaces around the commas do no harm, but one unknown name refuses the whole list. The check
  // also narrows the names to `ReportFormat` for `writeReports`.
  const formats = format.split(',').map((name) => name.trim())
  if (!formats.every(isFormat)) throw new Error(`--format takes ${reportFormats.join(', ')}.`)

  const document = wholeOf(await withFilesBeside(await readDocument(spec), spec))
  // `allowed` runs before `testDocument` is entered, so a misspelt operation stops everything
  // before a request is sent.
  const report = await testDocument(document, {
    server: server && typedBaseUrl(server),
    wallet,
    mayChange: allowed(document, values['may-change']),
  })
  // The secrets handed over are the bearer token and the values of the variables that begin with
  // `SPECPROBE_`, not the whole environment.
  await writeReports(report, {
    formats,
    folder: output,
    secrets: secretsIn(wallet),
    language,
    say,
  })
  // A flawed assertion counts like a failure for the exit code, even when the summary has no
  // failures.
  const isFlawed = report.steps.some(({ assertions = [] }) => assertions.some((each) => each.isFlawed))
  const hasFailed = failuresIn(report.summary) > 0 || isFlawed
  // With no failure, three passed tests give 0, and none passed gives 2, so that a run that tested
  // nothing does not look like a success. Setting `exitCode` instead of calling `process.exit`
  // lets pending output be written.
  process.exitCode = hasFailed ? 1 : report.summary.passed > 0 ? 0 : 2
}

/** Fails for a name that no operation has: its request would be left out for ever. */
function allowed(document: OpenApiDocument, names: readonly string[] = []): Target['mayChange'] {
  // One `all` among several names is enough, and the other names are then not checked.
  if (names.includes('all')) return 'all'
  // Each reference is written anew from the method and path of the operation found, not kept as
  // the user typed it.
  return names.map((name) => {
    const place = parseOperationRef(name)
    const found = place && findOperation(document, place)
    if (!found) throw new Error(`The document has no operation "${name}".`)
    return formatOperationRef(found.method, found.path)
  })
}

const isFormat = (name: string): name is ReportFormat => reportFormats.some((format) => format === name)

/**
 * Only a file that does not exist gets the friendlier message, with its absolute path, as a
 * relative one depends on the working directory. Other errors, such as missing permission, pass
 * through as they are.
 */
async function readDocument(path: string): Promise<OpenApiDocument> {
  const text = await readFile(path, 'utf8').catch((error) => {
    if (error.code !== 'ENOENT') throw error
    throw new Error(
      `There is no ${resolve(path)}. Save your document there, or name its own file with --spec.`,
    )
  })
  const { document } = parseSpec(text)
  // Text that parses may still be some other JSON or YAML, so `paths` is asked for as well.
  if (!isRecord(document) || !isRecord(document.paths)) throw new Error(`${path} is no OpenAPI document.`)
  return document
}

// Stands before `main`, so that it is in force before anything there can print.
keepSecretsOutOfLog()
main().catch((error) => {
  // Speaks the chosen language if `main` got that far, and else prints the text as it is.
  console.error(say(errorText(error)))
  process.exitCode = 2
})
