/*
 * Registers the host's answers to the page's requests about documents: listing, loading, opening,
 * saving, moving, removing and measuring them. One DocumentFiles instance does the work on the
 * files, while this code adds dialogs, file watches, broadcasts and calls to the belongings that
 * go with a document. Most handlers run inside guarded or answer, so an error thrown on the way
 * reaches the page as a reply with success false. The only state kept here is the map of watches
 * on files beside a document, which lasts until the document is removed or the host shuts down.
 */
import { randomUUID } from 'node:crypto'
import { readdir, stat } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { errorText } from '../../base/error-text'
import type { Failure } from '../../bridge/answers'
import type { KeptRecord } from '../../bridge/services/records'
import { newSpecSkeleton } from '../../openapi/edit/new-spec-skeleton'
import { fileErrorText } from '../file-error-text'
import { referredFiles } from '../files-beside'
import type { Caller, Host } from '../host'
import { isThere } from '../read-if-there'
import { DocumentFiles } from './document-files'
import { watchFile } from './watch-file'

/**
 * Shared by the open, save and relocate dialogs, so the same endings are offered in each. The
 * ending test in askForFile must accept the same three.
 */
const filters = [{ name: 'OpenAPI', extensions: ['yaml', 'yml', 'json'] }]

/** What stands beside the documents and goes with them. */
export interface Belongings {
  remove(documentId: string): Promise<void>
  takeBack(documentId: string): Promise<void>
  write(records: KeptRecord[]): Promise<void>
}

/**
 * The instance is returned so that the caller works with the same files as the handlers registered
 * here.
 */
export function serveDocuments(host: Host, belongings: Belongings): DocumentFiles {
  const files = new DocumentFiles(
    host.folder,
    (change) => host.broadcast('workspace:document-changed', change),
    (move) => host.broadcast('workspace:document-moved', move),
  )
  host.onShutdown(() => files.close())

  host.handle('workspace:list-documents', ({ edited }) => answer(() => files.list(edited)))
  host.handle('workspace:load-document', ({ id }) => guarded(() => files.load(id)))
  /** By document and path: what ends the look at a file beside it. */
  const watched = new Map<string, Map<string, () => void>>()
  const stopWatching = (id: string) => {
    for (const stop of watched.get(id)?.values() ?? []) stop()
    watched.delete(id)
  }
  host.onShutdown(() => [...watched.keys()].forEach(stopWatching))
  host.handle('workspace:read-beside', ({ id, references }) =>
    answer(async () => {
      // The map for a document is kept between calls, so a path already watched gets no second
      // watcher. Paths that are no longer referred to stay watched until stopWatching runs.
      const own = watched.get(id) ?? new Map<string, () => void>()
      watched.set(id, own)
      return referredFiles(references, await files.pathOf(id), (path) => {
        const tell = () => host.broadcast('workspace:beside-changed', { id })
        if (!own.has(path)) own.set(path, watchFile(path, tell))
      })
    }),
  )
  host.handle('workspace:create-document', ({ title, id }) =>
    answer(async () => {
      // With an id, the document is registered under it and its belongings are taken back; the
      // title is then ignored. Without one, the reply carries a fresh skeleton as its text.
      const document = await files.register(id)
      if (id) {
        await belongings.takeBack(id)
        return { document }
      }
      return { document: { ...document, name: title ?? '', value: newSpecSkeleton(title ?? '') } }
    }),
  )
  host.handle('workspace:import-document', ({ name, value = '' }) =>
    answer(async () => ({ document: { ...(await files.register()), name, value } })),
  )

  host.handle('workspace:open-documents', (_, caller) =>
    guarded(async () => {
      // A dismissed dialog gives no paths, which counts as opening an empty list and not as a
      // failure.
      const paths = await host.ask(caller, {
        kind: 'open-files',
        title: 'hostQuestions.openDocuments',
        filters,
        multiple: true,
        folder: await usualFolder(),
      })
      return { success: true, ...(await open(paths ?? [])) }
    }),
  )
  host.handle('workspace:open-paths', ({ paths }) => answer(() => open(paths)))
  async function open(paths: string[]) {
    const opened = await files.open(paths)
    for (const { id } of opened.documents) await belongings.takeBack(id)
    return opened
  }

  host.handle('workspace:save-document', ({ id, value, hash, name = '' }, caller) =>
    guarded(async () => {
      // Three cases follow. No path yet: ask for one. A path whose folder stands: save there. A
      // path whose folder has gone: ask only when hash is null, otherwise still try the known
      // path, so that files.save decides.
      const known = await files.pathOf(id)
      // Its folder has gone, and nobody wants it back who has moved it.
      const isHomeless = known !== null && !(await isThere(dirname(known)))
      if (known && !(isHomeless && hash === null)) return files.save(id, value, hash)
      const path = await askForFile(caller, known ? basename(known) : name)
      if (!path) return { success: true, canceled: true }
      const answer = await files.saveAs(id, value, path)
      // Goes to the asking caller alone, and only after a place was picked; a plain save sends
      // nothing from here.
      if (answer.success) caller.send('shell:saved', { path })
      return answer
    }),
  )
  async function askForFile(caller: Caller, name: string): Promise<string | undefined> {
    // Characters that file systems may refuse become a dash, and an empty result becomes
    // "openapi". "Pets: v1.2" turns into "Pets- v1.2" and is proposed as "Pets- v1.2.yaml", since
    // ".2" is not an ending from the filters.
    const proposal = name.replace(/[\\/:*?"<>|]+/g, '-').trim() || 'openapi'
    const paths = await host.ask(caller, {
      kind: 'save-file',
      title: 'hostQuestions.saveDocument',
      filters,
      name: /\.(ya?ml|json)$/i.test(proposal) ? proposal : `${proposal}.yaml`,
      folder: await usualFolder(),
    })
    return paths?.[0]
  }
  /** People keep their documents together. */
  async function usualFolder(): Promise<string | undefined> {
    // An empty list gives undefined, and the dialog is then asked without a folder.
    const last = (await files.files()).at(-1)
    return last && dirname(last.path)
  }

  /** The first folder above a lost file that is still there. */
  async function folderNear(path: string): Promise<string> {
    // Climbs one level per call: for /a/b/c.yaml with only /a left, it tries /a/b and then returns
    // /a. At the root, dirname returns its own argument, which ends the climb.
    const folder = dirname(path)
    return folder === path || (await isThere(folder)) ? folder : folderNear(folder)
  }

  host.handle('workspace:store-text', ({ id, hash }) =>
    answer(async () => {
      const pieces: { key: string; length: number }[] = []
      // The page receives the bare key, while the record is stored under the document's id,
      // "/text/" and that key.
      const recordOf = (key: string, value?: string) => ({
        key: `${id}/text/${key}`,
        value,
        revision: 'file.0',
      })
      try {
        // One by one: what somebody types elsewhere must not wait for all.
        for (const part of (await files.textOf(id, hash)).parts()) {
          const key = randomUUID()
          // Noted before the write, so that a piece whose write fails halfway is also covered by
          // the cleanup below.
          pieces.push({ key, length: part.length })
          await belongings.write([recordOf(key, part)])
        }
      } catch (error) {
        // Sends the same keys again without a value. A failure here is swallowed so that the page
        // hears of the first error.
        await belongings.write(pieces.map(({ key }) => recordOf(key))).catch(() => {})
        throw error
      }
      return { pieces }
    }),
  )

  host.handle('workspace:relocate-document', ({ id }, caller) =>
    answer(async () => {
      const [path] =
        (await host.ask(caller, {
          kind: 'open-files',
          title: 'workspace.whereIsIt',
          filters,
          multiple: false,
          folder: await folderNear(await existingPath(id)),
        })) ?? []
      return path ? { document: await files.relocate(id, path) } : {}
    }),
  )
  host.handle('workspace:remove-document', ({ id }) =>
    guarded(async () => {
      // Watches end first. If removing the file then throws, the belongings are left untouched.
      stopWatching(id)
      const answer = await files.remove(id)
      await belongings.remove(id)
      return answer
    }),
  )
  host.handle('workspace:select-document', ({ id }) => answer(() => files.select(id)))
  host.handle('workspace:update-baseline', ({ id, hash }) => answer(() => files.updateBaseline(id, hash)))

  host.handle('workspace:get-file-path', () => ({ success: true, path: files.indexPath }))
  host.handle('workspace:get-workspace-spec', () => answer(async () => ({ spec: await files.indexText() })))
  host.handle('workspace:reveal-file', () => reveal(files.indexPath))
  host.handle('workspace:locate-document', ({ id }) =>
    answer(async () => {
      const path = await existingPath(id)
      return { path, dir: dirname(path) }
    }),
  )
  host.handle('workspace:reveal-document', ({ id }) => guarded(async () => reveal(await existingPath(id))))
  // Tells only that a path is known, not that a file stands there; relocating relies on this for
  // lost files.
  async function existingPath(id: string): Promise<string> {
    const path = await files.pathOf(id)
    if (!path) throw new Error('This document has no file yet.')
    return path
  }
  async function reveal(path: string) {
    return (await host.shell.revealPath(path))
      ? { success: true as const }
      : { success: false as const, error: 'The file manager could not be opened.' }
  }

  host.handle('workspace:get-storage-info', () =>
    answer(async () => {
      const workspaceYaml = { path: files.indexPath, sizeBytes: (await sizeOf(files.indexPath)) ?? 0 }
      const documents = await Promise.all(
        (await files.files()).map(async ({ id, path }) => {
          const size = await sizeOf(path)
          return { id, name: basename(path), path, exists: size !== null, sizeBytes: size ?? 0 }
        }),
      )
      const personalFiles = await Promise.all(
        Object.entries(personalFileNames).map(async ([key, name]) => {
          const path = join(host.folder, name)
          const size = await sizeOf(path)
          return { key, path, exists: size !== null, sizeBytes: size ?? 0 }
        }),
      )
      const sumOf = (files: { sizeBytes: number }[]) =>
        files.reduce((total, { sizeBytes }) => total + sizeBytes, 0)
      // The separator keeps a sibling such as /data/app2 from counting as part of /data/app.
      const isHere = ({ path }: { path: string }) => path.startsWith(host.folder + sep)
      const listed = sumOf([workspaceYaml, ...documents.filter(isHere), ...personalFiles])
      // The rest of the folder. With 1000 bytes in it, of which the index takes 100, a document
      // 300 and personal files 200, others is 400. A 50 byte document elsewhere is not subtracted,
      // but raises the total to 1050.
      const others = {
        key: 'others',
        path: host.folder,
        exists: true,
        // Files come and go meanwhile.
        sizeBytes: Math.max(0, ((await sizeOf(host.folder)) ?? 0) - listed),
      }
      personalFiles.push(others)
      const totalBytes = sumOf([workspaceYaml, ...documents, ...personalFiles])
      return { workspaceYaml, documents, personalFiles, totalBytes }
    }),
  )
  return files
}

const personalFileNames = {
  appSettings: 'settings.json',
  aiConfig: 'ai.json',
  records: 'records',
  chatSessions: 'conversations',
  databaseProfiles: 'databases.json',
}

/** Of a file, or of the files in a folder; null when there is none. */
async function sizeOf(path: string): Promise<number | null> {
  // Any failure gives null, not just a missing file. Inside a folder such an entry counts as 0, so
  // one vanished file does not spoil the sum.
  try {
    const found = await stat(path)
    if (!found.isDirectory()) return found.size
    const sizes = await Promise.all((await readdir(path)).map((name) => sizeOf(join(path, name))))
    return sizes.reduce<number>((total, size) => total + (size ?? 0), 0)
  } catch {
    return null
  }
}

/** What goes wrong becomes an answer that the page can show. */
async function guarded<Reply>(work: () => Promise<Reply>): Promise<Reply | Failure> {
  try {
    return await work()
  } catch (error) {
    return { success: false, error: reason(error) }
  }
}

/**
 * Work that yields nothing still gives a plain success, because spreading undefined adds no
 * fields.
 */
const answer = <Fields>(work: () => Promise<Fields>) =>
  guarded(async () => ({ success: true as const, ...(await work()) }))

const reason = (error: unknown) => {
  const text = fileErrorText(error)
  // What the system says of a file concerns texts that were to be saved.
  return text === errorText(error) ? text : `${text} Your edits have been retained.`
}
