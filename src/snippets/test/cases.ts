/*
 * Holds a table of requests, each paired with what a server should receive for it, so that one set
 * of cases can serve snippets in any language. Shared texts put quotes, comment ends,
 * substitutions and non-ASCII letters where a snippet has to quote them. The module only names the
 * upload's path and content: the file must exist there before a case that sends it is run.
 */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SnippetRequest } from '../request'

/** What a server is to receive of a request, whatever program sends it. */
export interface Expected {
  /**
   * In upper case, even where the request has "post".
   */
  method: string
  /** Path and query. */
  url: string
  /**
   * Names are in lower case. The list need not be complete: the case "lines" sends a Content-Type
   * without expecting it here.
   */
  headers?: Record<string, string>
  /**
   * The exact body. An empty string, as in "empty", expects a body of no length, while an absent
   * field says nothing about it.
   */
  text?: string
  /**
   * Pairs instead of an object, because a name may repeat: tags ["x", "y"] arrives as two fields.
   */
  form?: [name: string, value: string][]
  /**
   * One entry for each part sent, so a list of two files gives two entries with the same name.
   */
  parts?: ExpectedPart[]
}

/**
 * A part after the value was taken apart: { a: [1, 2] } under box in deepObject style gives
 * box[a][0] and box[a][1].
 */
export interface ExpectedPart {
  name: string
  content: string
  /** Of a text that is not plain. */
  type?: string
  /**
   * The name and type declared in the request, not the name at the end of the path on disk.
   */
  file?: { name: string; type: string }
}

/**
 * The base address is left out of the request, so whoever runs a case has to add that of the
 * server.
 */
export interface Case {
  name: string
  request: Omit<SnippetRequest, 'baseUrl'>
  expected: Expected
  /** The status that the server answers; 200 where absent. */
  answer?: 200 | 204 | 418
}

/** Each of these ends a text, starts a comment or runs something in one of the languages. */
const hostile = `'"\`$HOME$(id)\${1+1}#{1+1}{{"1"}}\\(1)\\u0022 %s%n */ *) ?> ??/ """ ''' !x \\`
/** The name of a field stands in a comment when its file has no path. */
const endsComments = '*/ ?> (* *) {| \\u000a x'
const letters = 'Grüße, 世界 👋 it’s\ttabbed\n'

/** A file that a case sends. */
export const uploaded = {
  path: join(tmpdir(), `korrindal-upload-${process.pid}.txt`),
  content: `line 1\r\nline 2 ${letters}`,
}

/**
 * Spread first in each request, so that keys written after it replace these empty lists. The lists
 * are shared between cases and must not be changed in place.
 */
const plain = { parameters: [], headers: [], security: [] }
const header = (name: string, value: unknown) => ({ name, in: 'header', value })
/**
 * A list, so it can stand as the whole of headers or be spread among others, as in "json".
 */
const typed = (mediaType: string) => [header('Content-Type', mediaType)]

/**
 * null and true are spelled differently in some languages, and 1.5 must stay a fraction. The case
 * expects this value indented by two spaces.
 */
const json = { text: hostile + letters, number: 1.5, list: [null, true] }
/**
 * The name has a space and differs from that of the path, so a snippet that sends the path's own
 * name can be told apart.
 */
const file = { __file: true, path: uploaded.path, name: 'up load.txt', contentType: 'text/x-sample' }
/**
 * The same file with no path, for "multipart-open". That case still expects the full content, so a
 * real path has to be put into the snippet before it can match.
 */
const { path: _, ...fileWithoutPath } = file
/**
 * Has no field name: each case adds its own beside the spread.
 */
const filePart = { content: uploaded.content, file: { name: 'up load.txt', type: 'text/x-sample' } }

/**
 * A path is kept as written except for characters a URL cannot hold, so $(id) stays and a backtick
 * becomes %60, while the slash in the value of {id} becomes %2F. Some cases are beyond some tools:
 * the shell targets throw for a typed field in HTTPie and for any multipart body in Wget.
 * "multipart-text" has no file, which makes HTTPie need --multipart, and "own-method" uses a
 * method that reqwest has no constant for. The last two cases answer 204 and 418, for an empty
 * answer and a failure.
 */
export const cases: Case[] = [
  {
    name: 'json',
    request: {
      ...plain,
      method: 'post',
      path: '/pets/{id}/$(id)/`id`/"',
      parameters: [
        { name: 'id', in: 'path', value: `a/${hostile}` },
        { name: 'q', in: 'query', value: hostile + letters },
        { name: 'filter', in: 'query', style: 'deepObject', value: { a: [1] } },
      ],
      headers: [
        ...typed('application/json'),
        header('Accept', 'application/json'),
        header('X-Text', hostile),
        header('X-At', '@/etc/hostname'),
        header('X-Is', '=1'),
      ],
      body: { mediaType: 'application/json', value: json },
      security: [{ name: 'bearer', type: 'http', scheme: 'bearer', value: 'secret' }],
    },
    expected: {
      method: 'POST',
      url: `/pets/${encodeURIComponent(`a/${hostile}`)}/$(id)/%60id%60/%22?q=${encodeURIComponent(hostile + letters)}&filter%5Ba%5D%5B0%5D=1`,
      headers: {
        accept: 'application/json',
        authorization: 'Bearer secret',
        'content-type': 'application/json',
        'x-text': hostile,
        'x-at': '@/etc/hostname',
        'x-is': '=1',
      },
      text: JSON.stringify(json, null, 2),
    },
  },
  {
    name: 'lines',
    request: {
      ...plain,
      method: 'PUT',
      path: '/lines',
      headers: typed('application/json'),
      body: { mediaType: 'application/json', value: { path: 'C:\\new "x"', list: [1, { a: '\t' }] } },
    },
    expected: {
      method: 'PUT',
      url: '/lines',
      text: '{\n  "path": "C:\\\\new \\"x\\"",\n  "list": [\n    1,\n    {\n      "a": "\\t"\n    }\n  ]\n}',
    },
  },
  {
    name: 'form',
    request: {
      ...plain,
      method: 'POST',
      path: '/form',
      headers: typed('application/x-www-form-urlencoded'),
      body: {
        mediaType: 'application/x-www-form-urlencoded',
        value: { text: letters, 'a:b': '=@1', tags: ['x', 'y'], at: '@/etc/hostname', '--output': 'evil' },
      },
    },
    expected: {
      method: 'POST',
      url: '/form',
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      form: [
        ['text', letters],
        ['a:b', '=@1'],
        ['tags', 'x'],
        ['tags', 'y'],
        ['at', '@/etc/hostname'],
        ['--output', 'evil'],
      ],
    },
  },
  {
    name: 'multipart',
    request: {
      ...plain,
      method: 'POST',
      path: '/upload',
      headers: typed('multipart/form-data'),
      body: {
        mediaType: 'multipart/form-data',
        value: { text: hostile + letters, file, next: '@/etc/hostname' },
      },
    },
    expected: {
      method: 'POST',
      url: '/upload',
      parts: [
        { name: 'text', content: hostile + letters },
        { name: 'file', ...filePart },
        { name: 'next', content: '@/etc/hostname' },
      ],
    },
  },
  {
    name: 'multipart-repeated',
    request: {
      ...plain,
      method: 'POST',
      path: '/upload',
      body: { mediaType: 'multipart/form-data', value: { tags: ['x', 'y'], files: [file, file] } },
    },
    expected: {
      method: 'POST',
      url: '/upload',
      parts: [
        { name: 'tags', content: 'x' },
        { name: 'tags', content: 'y' },
        { name: 'files', ...filePart },
        { name: 'files', ...filePart },
      ],
    },
  },
  {
    name: 'multipart-text',
    request: {
      ...plain,
      method: 'PUT',
      path: '/upload',
      body: { mediaType: 'multipart/form-data', value: { a: '1', b: '2' } },
    },
    expected: {
      method: 'PUT',
      url: '/upload',
      parts: [
        { name: 'a', content: '1' },
        { name: 'b', content: '2' },
      ],
    },
  },
  {
    name: 'multipart-open',
    request: {
      ...plain,
      method: 'POST',
      path: '/upload',
      body: {
        mediaType: 'multipart/form-data',
        value: { [endsComments]: fileWithoutPath },
      },
    },
    expected: {
      method: 'POST',
      url: '/upload',
      parts: [{ name: endsComments, ...filePart }],
    },
  },
  {
    name: 'multipart-typed',
    request: {
      ...plain,
      method: 'POST',
      path: '/upload',
      body: {
        mediaType: 'multipart/form-data',
        value: { pet: { name: '@/etc/hostname;"' }, rows: 'a,b', file, box: { a: [1, 2] } },
        encoding: {
          rows: { mediaType: 'text/csv' },
          box: { style: 'deepObject' },
        },
      },
    },
    expected: {
      method: 'POST',
      url: '/upload',
      parts: [
        { name: 'pet', content: '{"name":"@/etc/hostname;\\""}', type: 'application/json' },
        { name: 'rows', content: 'a,b', type: 'text/csv' },
        { name: 'file', ...filePart },
        { name: 'box[a][0]', content: '1' },
        { name: 'box[a][1]', content: '2' },
      ],
    },
  },
  {
    name: 'file',
    request: {
      ...plain,
      method: 'PUT',
      path: '/photo',
      headers: typed('image/png'),
      body: { mediaType: 'image/png', value: file },
    },
    expected: {
      method: 'PUT',
      url: '/photo',
      headers: { 'content-type': 'image/png' },
      text: uploaded.content,
    },
  },
  {
    name: 'cookie',
    request: {
      ...plain,
      method: 'GET',
      path: '/cookie',
      parameters: [{ name: 'theme', in: 'cookie', value: 'dark' }],
    },
    expected: { method: 'GET', url: '/cookie', headers: { cookie: 'theme=dark' } },
  },
  {
    name: 'text',
    request: {
      ...plain,
      method: 'PATCH',
      path: '/text',
      headers: typed('text/plain; charset=utf-8'),
      body: { mediaType: 'text/plain; charset=utf-8', value: '@/etc/hostname' },
    },
    expected: {
      method: 'PATCH',
      url: '/text',
      headers: { 'content-type': 'text/plain; charset=utf-8' },
      text: '@/etc/hostname',
    },
  },
  {
    name: 'head',
    request: { ...plain, method: 'HEAD', path: '/head' },
    expected: { method: 'HEAD', url: '/head' },
  },
  {
    name: 'no-limit',
    request: {
      ...plain,
      method: 'GET',
      path: '/no-limit',
      parameters: [{ name: 'ids', in: 'query', style: 'pipeDelimited', value: [1, 2] }],
      timeoutMs: 0,
    },
    expected: { method: 'GET', url: '/no-limit?ids=1|2' },
  },
  {
    name: 'empty',
    request: { ...plain, method: 'POST', path: '/empty' },
    expected: { method: 'POST', url: '/empty', text: '' },
  },
  {
    name: 'own-method',
    request: { ...plain, method: 'PURGE', path: '/cache' },
    expected: { method: 'PURGE', url: '/cache' },
  },
  {
    name: 'no-content',
    request: { ...plain, method: 'DELETE', path: '/pets/1' },
    expected: { method: 'DELETE', url: '/pets/1' },
    answer: 204,
  },
  {
    name: 'refused',
    request: { ...plain, method: 'DELETE', path: '/refused' },
    expected: { method: 'DELETE', url: '/refused' },
    answer: 418,
  },
]
