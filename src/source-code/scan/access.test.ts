/*
 * Turns each chapter of the files in the access folder into a small Spring project on disk, scans
 * it, and compares what the scan says about callers with the chapter's own table. The table serves
 * twice: its rows generate the controller, and they are also the expected result. The blocks of a
 * chapter add further files, or replace generated ones of the same path. The result of the scan is
 * written in the notation of the table, so that both sides are plain strings.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { listOf, recordOf } from '../../base/record'
import { buildDocument } from '../../codescan/model/build-document'
import type { ScanProject } from '../../codescan/model/records'
import { scanProject } from './scan-project'

// Who may call the operations of small programs in Java. Each chapter has one way in which a program may say it, and what
// callers then have to show: a table of operations, with what stands above their handlers and within them.

const folder = join(import.meta.dirname, 'access')

/**
 * Names are separated by exactly one blank; each becomes a dependency that has only an artifactId.
 */
const build = (packages: string) =>
  `<project><artifactId>shop</artifactId><dependencies>${packages
    .split(' ')
    .map((name) => `<dependency><artifactId>${name}</artifactId></dependency>`)
    .join('')}</dependencies></project>`

const imports = `package shop;
import org.springframework.security.access.annotation.*;
import org.springframework.web.bind.annotation.*;
`
/** What begins with blanks stands in a class of settings. */
const whole = (code: string) =>
  code.startsWith(' ')
    ? `@Configuration public class Security {\n${code}}`
    : code.replace(/^package .*\n/, '')

interface Row {
  method: string
  path: string
  /** What its caller has to show. */
  shows: string
  /**
   * Annotations before the handler, its parameters, and the statements of its body; all three are
   * pasted into the Java code as they are.
   */
  above: string
  takes: string
  does: string
}

const rowOf = (line: string): Row => {
  // A bar separates cells only with a blank before it and a blank or the end of the line behind
  // it. So "bearer|none" stays one cell, as does a Java "||". An empty cell in the middle needs
  // two blanks between its bars, since the first bar takes one of them.
  const [operation = '', shows = '', above = '', takes = '', does = ''] = line.split(/ \|(?: |$)/)
  const [method = '', path = ''] = operation.split(' ')
  return { method, path, shows, above, takes, does: does || 'return "a";' }
}

const controllerOf = (rows: readonly Row[], above: string, start: string) => `${imports}
${above} @RestController public class ShopController {
  private ShopService service;
${rows
  .map(({ method, path, above, takes, does }, at) => {
    const mapping = `${method[0]}${method.slice(1).toLowerCase()}Mapping`
    return `  ${above} @${mapping}("${path.slice(start.length)}") public String answer${at}(${takes}) { ${does} }`
  })
  .join('\n')}
}`

/** The files of a chapter: what its blocks hold, and around them a program to which that belongs. */
function filesOf(chapter: string, rows: readonly Row[]): Map<string, string> {
  // Reads a setting of the chapter from a line such as "- below: /api"; undefined without such a
  // line.
  const told = (name: string) => new RegExp(`^- ${name}: (.*)$`, 'm').exec(chapter)?.[1]
  const packages = told('built with') ?? 'spring-boot-starter-web spring-boot-starter-security'
  const files = new Map([['pom.xml', build(packages)]])
  const start = 'src/main/java/shop/'
  files.set(
    `${start}ShopApplication.java`,
    `${imports}@SpringBootApplication public class ShopApplication { }`,
  )
  // With "none" no controller is generated, and the handlers have to come from the blocks of the
  // chapter.
  if (told('below') !== 'none')
    files.set(`${start}ShopController.java`, controllerOf(rows, told('class') ?? '', told('below') ?? ''))
  for (const [, name, text = ''] of chapter.matchAll(/^```\w+ ?(\S*)\n(.*?)^```$/gms)) {
    if (name === 'callers') continue
    // A block without a name is Security.java. A name with a slash is a path from the project's
    // root; other names go to the Java package or to the resources, by their ending.
    const isCode = !name || name.endsWith('.java')
    const path = name?.includes('/')
      ? name
      : `${isCode ? start : 'src/main/resources/'}${name || 'Security.java'}`
    // Code with imports of its own is taken as it is; other code gets the common package line and
    // imports.
    files.set(path, isCode && !/^import /m.test(text) ? imports + whole(text) : text)
  }
  return files
}

/** `bearer`, `cookie:JSESSIONID|none +csrf`: one of these, and a token against forgery. */
function shownTo({ operations, ...project }: ScanProject): string[] {
  const schemes = recordOf(buildDocument({ operations, ...project }).components?.securitySchemes)
  const named = (name: string) => {
    const { type, scheme, in: place, name: key } = recordOf(schemes[name])
    return type === 'http' ? `${scheme}` : `${place}:${key}`
  }
  return operations.map(({ method, path, security, parameters, gaps }) => {
    // Each entry is one sufficient way, and the schemes within an entry are needed together,
    // joined by commas. An empty entry reads "none", while a list without entries reads "public".
    const ways = listOf(security)
      .map((one) => Object.keys(recordOf(one)).map(named).join() || 'none')
      .sort()
    const forgery = parameters.find(({ name }) => /^X-(?:CSRF|XSRF)-TOKEN$/.test(`${name}`))
    const shown = `${ways.join('|') || 'public'}${forgery ? ` +csrf${forgery.required ? '' : '?'}` : ''}`
    // The gap wins over everything else, so a token against forgery isn't shown for such an
    // operation.
    return `${method} ${path} | ${gaps.includes('auth-unknown') ? 'unknown' : shown}`
  })
}

/**
 * Read while the tests are collected, since each chapter becomes a test. What stands before the
 * first heading is dropped.
 */
const chapters = readdirSync(folder).flatMap((file) =>
  readFileSync(join(folder, file), 'utf8')
    .split(/^## /m)
    .slice(1)
    .map((text) => ({ title: text.slice(0, text.indexOf('\n')), file, text })),
)

test.each(chapters)('$title ($file)', async ({ text }) => {
  const [, table = ''] = /^```text callers\n(.*?)^```$/ms.exec(text) ?? []
  const rows = table.trim().split('\n').map(rowOf)
  const root = mkdtempSync(join(tmpdir(), 'access-'))
  for (const [path, content] of filesOf(text, rows)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), content)
  }
  const { project } = await scanProject(root, () => {})
  // Removed before the comparison, so that a mismatch leaves no folder behind.
  rmSync(root, { recursive: true })
  // Sorted on both sides: the order is free, but a missing or additional operation fails.
  expect(shownTo(project).sort()).toEqual(
    rows.map(({ method, path, shows }) => `${method} ${path} | ${shows}`).sort(),
  )
})
