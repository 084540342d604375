import { basename } from 'node:path'
import { serverFrameworks } from '../../codescan/model/frameworks'
import { frameworks } from '../frameworks/frameworks'
import { Program } from '../program/program'
import { prepareFor } from '../read-source'
import { inUse } from './complete-operations'
import { fillFromDocuments } from './fill-from-documents'
import { Findings, type ReportScan, type ScanFindings } from './findings'
import { lookThrough } from './first-look'
import { documentInComments, readOwnDocument } from './own-documents'
import { textsOf } from './project-texts'
import { titleOf, versionOf } from './title'

/** @param mostSteps after which handlers are only followed a little way; by default as many as take about a minute */
export async function scanProject(
  root: string,
  report: ReportScan,
  mostSteps?: number,
): Promise<ScanFindings> {
  report('analyze')
  const texts = await textsOf(root)
  const { sources, settings, beside, documents, leftOut, read } = texts
  const program = new Program(sources, read, basename(root), beside)
  for (const path of settings) program.settings.set(path, read(path) ?? '')
  const { users, signingIn, makers, handed, commented, callers, starts } = lookThrough(root, program, texts)
  await prepareFor(sources)
  report('extract')
  if (users.size > 0) callers.readAll(beside, read)
  const found = new Findings(program, callers, report, mostSteps)
  const { unresolved } = found
  if (leftOut)
    unresolved.fail(
      { file: leftOut },
      'The folder holds more files than are read: of its largest folders only a part was, and not this one.',
    )
  for (const language of new Set([...users.keys()].map((id) => serverFrameworks[id].language))) {
    const own = new Map([...users].filter(([id]) => serverFrameworks[id].language === language))
    const asked = new Set([...own].flatMap(([id, paths]) => (frameworks[id].uses ? paths : [])))
    const leading = starts.above(language, asked)
    found.add({ language, users: own, leading, handed }, signingIn.has(language))
  }
  for (const [maker, file] of makers)
    unresolved.fail({ file }, `This program makes routes with ${maker}. They are not read, and missing here.`)
  // A program may add its routes in a way of its own.
  if (found.isEmpty) {
    for (const [id, [file]] of users) {
      const message = `This program uses ${serverFrameworks[id].label}, but none of its routes could be read.`
      if (file) unresolved.fail({ file }, message)
    }
  }
  const findings = found.result(
    { title: titleOf(program, root), version: versionOf(program) },
    sources.length,
  )
  const described = function* () {
    // An earlier copy, such as the one that an old client was made of, lacks what has been added since.
    const lengths = new Map(documents.map((path) => [path, read(path)?.length ?? 0]))
    for (const path of documents.toSorted((one, other) => lengths.get(other)! - lengths.get(one)!))
      yield readOwnDocument(read(path) ?? '')
    yield readOwnDocument(documentInComments(commented.map((path) => read(path) ?? '')))
  }
  const project = await fillFromDocuments(findings.project, described())
  return { ...findings, project: { ...project, components: inUse(project.components, project.operations) } }
}
