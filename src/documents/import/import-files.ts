import { errorText } from '../../base/error-text'
import { textInBlob } from '../../base/text-blob'
import { uniqueName } from '../../base/unique-name'
import { type Task, taskText } from '../../openapi/import/warnings'
import { textOfFile } from '../../request/model/answer-text'
import { hasScripts } from '../../request/model/has-scripts'
import { type EnvironmentProfile, isSecretVariable, type Variable } from '../../request/model/variables'
import { importEnvironment } from '../environment/change-variables'
import { isPostmanEnvironment } from '../environment/postman-environment'
import { documentRecords } from '../records/document-records'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import { type ConvertedImport, convertImport, type ImportErrorCode, ImportSpecError } from './convert-import'
import {
  type DetectedImport,
  detectImportFormat,
  MAX_IMPORT_BYTES,
  openApiKey,
  openablePathOf,
} from './import-format'
import { readyBeside } from './keep-beside'
import { type Refusal, tooLarge, whyRefused } from './why-refused'

export interface ImportFailure {
  /** Of the file. */
  name: string
  /** "open": the file could not be opened where it lies. */
  code: ImportErrorCode | 'open'
  /** Why, as far as it is known. */
  reason?: string
  refusal?: Refusal
}

export interface ImportOutcome {
  /** Names of the new documents and environments. */
  imported: string[]
  /** How many of them are files that were opened where they lie. */
  openedInPlace: number
  environments: EnvironmentProfile[]
  /** Names of those that the environments came without. */
  emptySecrets: string[]
  /** Some requests have brought scripts, which no document holds. */
  hasScripts: boolean
  failures: ImportFailure[]
  /** What the new documents can't hold. */
  warnings: string[]
}

const enoughToTell = 65_536

/**
 * Brings files into the workspace, one after the other. The last one becomes the active document. Never fails.
 *
 * @param address where the only one was found
 */
export async function importFiles(files: readonly File[], address?: string): Promise<ImportOutcome> {
  // Several documents at once: whose loss it is.
  const ofDocument = (name: string, text: string) => (files.length > 1 ? `${name}: ${text}` : text)
  const outcome: ImportOutcome = {
    ...{
      imported: [],
      openedInPlace: 0,
      environments: [],
      emptySecrets: [],
      hasScripts: false,
      failures: [],
      warnings: [],
    },
  }
  const left: { name: string; task: Task }[] = []
  for (const file of files) {
    const { name } = file
    try {
      // Lets the page show first that something is going on.
      await new Promise((resolve) => setTimeout(resolve))
      const imported = await importFile(file, address)
      const { name, warnings = [], tasks = [], isInPlace, environment, isScripted } = imported
      outcome.imported.push(name)
      if (isInPlace) outcome.openedInPlace++
      if (environment) outcome.environments.push(environment)
      outcome.hasScripts ||= isScripted === true
      outcome.warnings.push(...warnings.map((text) => ofDocument(name, text)))
      left.push(...tasks.map((task) => ({ name, task })))
    } catch (error) {
      const code =
        error instanceof ImportFailed || error instanceof ImportSpecError ? error.code : 'unsupported'
      const reason =
        code === 'open' || code === 'convert' || code === 'validate' ? errorText(error) : undefined
      const known = error instanceof ImportFailed ? error.refusal : undefined
      const refusal = known ?? (code === 'too_large' ? tooLarge : undefined)
      outcome.failures.push({ name, code, ...(reason && { reason }), ...(refusal && { refusal }) })
    }
  }
  // Whichever came first: an environment beside a collection has its variables.
  const brought = variablesOf(outcome.environments)
  const given = new Set(brought.map(({ name }) => name.trim()))
  const isEmpty = (variable: Variable) => isSecretVariable(variable) && !variable.value.trim()
  outcome.emptySecrets = brought.filter(isEmpty).map(({ name }) => name.trim())
  for (const { name, task } of left) {
    const names = task.names.filter((variable) => !given.has(variable))
    if (names.length > 0) outcome.warnings.push(ofDocument(name, taskText({ ...task, names })))
  }
  return outcome
}

function variablesOf(environments: readonly EnvironmentProfile[]): Variable[] {
  const ids = environments.map(({ id }) => id)
  const { variables } = useVariablesStore.getState()
  return variables.filter(({ enabled, serverId = '' }) => enabled && ids.includes(serverId))
}

class ImportFailed extends Error {
  constructor(
    readonly code: ImportFailure['code'],
    message = '',
    readonly refusal?: Refusal,
  ) {
    super(message)
  }
}

interface ImportedFile {
  /** Of what has come of it. */
  name: string
  warnings?: string[]
  tasks?: readonly Task[]
  /** It was opened where it lies. */
  isInPlace?: boolean
  environment?: EnvironmentProfile
  /** Its requests have scripts. */
  isScripted?: boolean
}

async function importFile(file: File, address?: string): Promise<ImportedFile> {
  const { openPaths, importText } = useDocumentStore.getState()
  const isLarge = file.size > MAX_IMPORT_BYTES
  const start = await textOfFile(file.slice(0, enoughToTell)).catch(() => {
    // What the system hands over of a folder can't be read.
    throw new ImportFailed('unsupported', '', { kind: 'folder' })
  })
  const isOpenApi = startsOpenApi(start) || (isLarge && namesOpenApi(await file.text()))
  // Whole texts hold up the page. Those of documents are read by the host, which takes any size, or by a worker.
  const text = isOpenApi || isLarge ? start : await textOfFile(file)
  const detected: DetectedImport = isOpenApi
    ? { format: 'openapi' }
    : isLarge
      ? { format: 'unknown' }
      : detectImportFormat(file.name, text)
  const path = openablePathOf(file, text, detected.format)
  if (path) {
    const [failure] = (await openPaths([path])).failures
    if (failure) throw new ImportFailed('open', failure.error)
    return { name: file.name, isInPlace: true }
  }
  if (isLarge) throw new ImportFailed('too_large', '', whyRefused(start.slice(0, 4)))
  // Collections come with environments beside them.
  if (detected.format === 'unknown' && isPostmanEnvironment(text)) {
    const environment = importEnvironment(text)
    return { name: environment.name, environment }
  }
  if (detected.format === 'unknown' && text.trim())
    throw new ImportFailed('unsupported', '', whyRefused(text))
  // A browser tab can't tell where a file lies. Its text stays as it is, so that saving it there loses nothing.
  const staysAsItIs = detected.format === 'openapi' && !address
  const {
    name: wanted,
    value,
    warnings,
    converted,
  }: Omit<ConvertedImport, 'format'> = staysAsItIs
    ? { name: file.name, value: await textToEdit(file), warnings: [] }
    : await convertImport(file, text, detected, address)
  const name = freeName(wanted)
  const keepBeside = converted && (await readyBeside(converted.document, converted.beside))
  const added = await importText(name, value)
  if (!added.ok) throw new ImportFailed(window.workspaceApi ? 'open' : 'convert', added.error)
  if (keepBeside) {
    keepBeside(added.documentId)
    await documentRecords.written().catch((error) => {
      throw new ImportFailed('open', errorText(error))
    })
  }
  const isScripted = converted?.beside.requests.some(
    ({ source }) => source.scripts && hasScripts(source.scripts),
  )
  return { name, warnings, tasks: converted?.beside.tasks, isScripted }
}

/** Every character, or it could not be saved again. */
const textToEdit = (file: File): Promise<string> =>
  textInBlob(file, true).catch(() => {
    throw new ImportFailed('open', 'This file is not valid UTF-8 text. It was left as it is.')
  })

/** "Shop 2.yaml" beside "Shop.yaml": who brings the same twice can tell them apart. */
function freeName(name: string): string {
  const names = useDocumentStore.getState().documents.map((document) => document.name)
  const [, title = name, ending = ''] = /^(.+?)(\.\w+)?$/s.exec(name) ?? []
  return uniqueName(title, (other) => names.includes(other + ending), ' ') + ending
}

const startsOpenApi = (text: string): boolean =>
  /^\s*\{[^{}[\]]*"(?:openapi|swagger)"\s*:/.test(text) || openApiKey.test(text)

/** Where keys are sorted, the one that tells stands behind megabytes of others. */
const namesOpenApi = (text: string): boolean => /(?:^|")(?:openapi|swagger)"?\s*:\s*["'\d]/m.test(text)
