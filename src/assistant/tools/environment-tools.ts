/*
 * Lists, creates, changes, selects and deletes the user's own environments, which live in the
 * variables store and not in the document. For the tools that write, check, describe and run each
 * validate the arguments anew against the store as it is at that moment, because an environment
 * can disappear between the question and the answer. Their validators throw, and run works inside
 * attempt, handing the result of changeEnvironments to canUndo. Servers that the document declares
 * are listed without an id, and ids are looked up in the store alone, which is what makes those
 * servers read-only here.
 */
import { startOf } from '../../base/clipped'
import { isRecord, isText, type JsonObject, textOf } from '../../base/record'
import {
  addEnvironment,
  changeEnvironment,
  removeEnvironment,
} from '../../documents/environment/change-variables'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { serversOf } from '../../openapi/reading/servers'
import { isValidBaseUrl } from '../../request/model/request-url'
import { environmentsFor, serverRows } from '../../request/model/server-rows'
import type { EnvironmentProfile } from '../../request/model/variables'
import {
  type AssistantTool,
  attempt,
  changeEnvironments,
  emptyToolParameters,
  parametersOf,
  type ToolQuestion,
  toolText,
  trimmedArgument,
} from './assistant-tool'

const mostShown = 100
/**
 * Used through getState, outside of any component. Each call reads the state afresh, so nothing
 * here holds an old list of environments.
 */
const store = useVariablesStore

const idMissing = 'Argument "id" is required. Pass a custom environment id from env.listServers.'

const nameForCard = {
  type: 'string',
  description: 'Its name from env.listServers, to tell the user what the confirmation is about.',
}

function checkServerArgs(args: JsonObject) {
  const url = trimmedArgument(args.url)
  if (!url) throw new Error('Argument "url" is required and must be a non-empty HTTP/HTTPS base URL.')
  // A long URL is refused and not shortened as id and name are: a cut address would be a different
  // address.
  if (url.length > 2048) throw new Error('Base URL must be at most 2048 characters.')
  const id = startOf(trimmedArgument(args.id) ?? '', 128)
  const name = startOf(trimmedArgument(args.name) ?? '', 128)
  if (!isValidBaseUrl(url)) {
    throw new Error(`"${url}" is not a valid HTTP or HTTPS base URL without credentials, query, or fragment.`)
  }
  // An empty id means a new environment. One that is given but unknown must fail, or a mistyped
  // update would quietly create a second environment.
  if (id && !environmentOf(id)) throw new Error(`Custom environment "${id}" does not exist.`)
  // When activate is omitted, a new environment becomes active and an updated one leaves the
  // selection alone. When it is given, anything but false counts as yes.
  return { id, name, url, activate: args.activate === undefined ? !id : args.activate !== false }
}

/** Empty for a base URL that is typed by hand. */
function chosenEnvironment(args: JsonObject): string {
  // The test is for text and not for a value, because a missing id is an error while an empty or
  // blank one is a valid choice that skips the lookup.
  if (!isText(args.id)) throw new Error(idMissing)
  const id = args.id.trim()
  if (id && !environmentOf(id)) {
    throw new Error(
      'Custom environment not found or read-only. List environments with env.listServers and use a custom id.',
    )
  }
  return id
}

function removableEnvironment(args: JsonObject): string {
  // Here an empty id is an error too, unlike in a selection: there is nothing to delete for a URL
  // typed by hand.
  const id = trimmedArgument(args.id)
  if (!id) throw new Error(idMissing)
  if (environmentOf(id)) return id
  throw new Error(
    'Only a custom environment from env.listServers can be deleted; read-only document servers cannot.',
  )
}

/**
 * Searches the custom environments alone, so the id of anything else gives undefined. The
 * functions above may use it although it is defined below them, as they run after the module has
 * loaded.
 */
const environmentOf = (id: string) => store.getState().servers.find((server) => server.id === id)

/** The user's own environments. What the document says of its servers is changed in the document. */
export const environmentTools: AssistantTool[] = [
  {
    id: 'env.listServers',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Lists the environments whose base URL can be chosen: the custom ones (writable, with id and active state), then the read-only servers that the active document declares. Call it before you create, select or delete an environment, to get valid ids, and when the user wants to see environments, base URLs or the active server. Custom environments are a local setting of the application and never change the document; to change the servers of the document, propose a patch.',
    async run(_, { readSpec, documentId }) {
      const { document } = await readSpec()
      const { servers, activeServerId } = environmentsFor(documentId, store.getState())
      // The rows get ids with this prefix, but the list below leaves them out, so the model has no
      // id that it could try to select or delete.
      const declared = isRecord(document) ? serverRows(serversOf(document), 'doc-server-') : []
      const all = [
        ...servers.map(({ id, name, url }) => ({
          id,
          name,
          url,
          kind: 'custom',
          writable: true,
          active: id === activeServerId,
        })),
        ...declared.map(({ name, url }) => ({ name, url, kind: 'document', writable: false, active: false })),
      ]
      // Custom environments stand first in the list, so the cut takes servers of the document
      // before them. With 130 rows total is 130, shown is 100 and truncated is true.
      const shown = all.slice(0, mostShown)
      return {
        ok: true,
        label: toolText('env.listServers'),
        output: {
          total: all.length,
          shown: shown.length,
          truncated: all.length > shown.length,
          servers: shown,
        },
      }
    },
  },
  {
    id: 'env.upsertServer',
    risk: 'write',
    argsHint: '{ name?: string, url: string, id?: string, activate?: boolean }',
    parameters: parametersOf(
      {
        name: {
          type: 'string',
          description: 'A name for people, for example "Staging". Without one its URL is shown.',
        },
        url: {
          type: 'string',
          description:
            'Absolute HTTP or HTTPS base URL without credentials, query or fragment. WebSocket, gRPC and other addresses that are not HTTP belong to the protocol extensions of the document and are no environment base URLs.',
        },
        id: {
          type: 'string',
          description:
            'Id of the custom environment to update; omit it to create one. Servers of the document can not be updated.',
        },
        activate: {
          type: 'boolean',
          description:
            'Whether new request tabs and scenario runs use it by default. When omitted: true for a new one, false for an update.',
        },
      },
      'url',
    ),
    description:
      'Creates or updates a custom environment, which is a named base URL: without "id" it creates one, with the id of a custom environment it updates that. The URL must be an absolute HTTP or HTTPS base URL without credentials, query or fragment. It is a local setting, the default for new request tabs and scenario runs, and never edits the document: a patch changes the servers there.',
    check: checkServerArgs,
    describe(args) {
      const url = textOf(args.url)
      const given = trimmedArgument(args.name)
      const old = knownName(args)
      // A rename shows both names, as in "Staging → Test". An update without a new name shows the
      // old one, and a new environment its given name or else its URL.
      const name =
        old && given && given !== old ? `${old} → ${given}` : (old ?? given ?? (url || 'environment'))
      const detail = trimmedArgument(args.id) ? 'env.upsertUpdateDetail' : 'env.upsertCreateDetail'
      // Throws for invalid arguments, so no question is put to the user about a change that could
      // not be made.
      const { id, activate } = checkServerArgs(args)
      // The second line names the environment as it will be called afterwards, so it takes the new
      // name alone and not the pair with the arrow.
      const lines = [
        toolText(detail, { name, url }),
        ...(activate ? [toolText('env.selectDetail', { name: given ?? name })] : []),
      ]
      // Two things can be lost: the old values of the environment that is updated, and the
      // selection of the one that was active. Either may be undefined, for a new environment or a
      // URL typed by hand, and flatMap drops it below.
      const before = [environmentOf(id), activate ? environmentOf(activeId()) : undefined]
      return {
        title: toolText('env.upsertTitle'),
        detail: lines.join('\n'),
        ...whatGoes(before.flatMap((environment) => environment ?? [])),
      }
    },
    run: (args) =>
      attempt(toolText('env.upsert'), (canUndo) => {
        const { id: given, name, url, activate } = checkServerArgs(args)
        // For a new environment this is empty until change has run, so nothing may read it before
        // then.
        let id = given
        const change = () => {
          // An omitted name keeps the old one, whereas an empty text clears it, and the
          // environment is then shown by its URL.
          if (given) changeEnvironment(id, { url, ...(isText(args.name) && { name }) })
          else id = addEnvironment({ name, url })
          // Must follow the creation, which is what gives the id. Both steps stand in one change,
          // so that they are undone together.
          if (activate) store.getState().setActiveServerId(id)
        }
        canUndo(changeEnvironments(change))
        // Read back from the store and not taken from activate: an update that leaves the
        // selection alone may concern the environment that is active already.
        const active = store.getState().activeServerId === id
        return { applied: true, id, created: !given, active }
      }),
  },
  {
    id: 'env.selectServer',
    risk: 'write',
    argsHint: '{ id: string, name?: string }',
    parameters: parametersOf(
      {
        id: {
          type: 'string',
          description:
            'Id of a custom environment from env.listServers; the empty text for a base URL typed by hand. Servers of the document can not be selected.',
        },
        name: nameForCard,
      },
      'id',
    ),
    description:
      'Chooses the custom environment that gives new request tabs and scenario runs their base URL, by an id from env.listServers, or none with an empty id. Tabs that are open keep theirs. Servers of the document are its own default and can not be selected here.',
    check: chosenEnvironment,
    describe(args) {
      // Undefined for the empty id, which leads to the text about a URL typed by hand.
      const chosen = environmentOf(chosenEnvironment(args))
      const before = environmentOf(activeId())
      return {
        title: toolText('env.selectTitle'),
        detail: chosen
          ? toolText('env.selectDetail', { name: titleOf(chosen) })
          : toolText('env.selectManualDetail'),
        ...whatGoes(before ? [before] : [], chosen?.url),
      }
    },
    run: (args) =>
      attempt(toolText('env.select'), (canUndo) => {
        const id = chosenEnvironment(args)
        // The empty id is stored as it is and stands for no environment, so manual and active in
        // the answer are opposites.
        canUndo(changeEnvironments(() => store.getState().setActiveServerId(id)))
        return { applied: true, manual: id === '', active: id !== '' }
      }),
  },
  {
    id: 'env.removeServer',
    risk: 'danger',
    argsHint: '{ id: string, name?: string }',
    parameters: parametersOf(
      {
        id: { type: 'string', description: 'Id of a custom environment from env.listServers.' },
        name: nameForCard,
      },
      'id',
    ),
    description:
      'Deletes a custom environment by its id, with the environment variables that belong to it. Only custom environments from env.listServers, never servers of the document.',
    check: removableEnvironment,
    describe(args) {
      // The assertion holds because removableEnvironment throws unless the store has this id, and
      // nothing runs between the two lookups.
      const environment = environmentOf(removableEnvironment(args))!
      // These variables are deleted along with their environment, so the user has to be told of
      // them.
      const own = store.getState().variables.filter(({ serverId }) => serverId === environment.id)
      const values = own.map(({ name, value, enabled }) => [name, value, enabled])
      // The before at the end must follow the spread, as it replaces the shorter text from
      // whatGoes. It lists the URL and the names of the variables; their values go into about
      // alone.
      return {
        title: toolText('env.removeTitle'),
        detail: toolText('env.removeDetail', { name: titleOf(environment) }),
        ...whatGoes([environment], values),
        before: [environment.url, ...own.map(({ name }) => name)].filter(Boolean).join(', '),
      }
    },
    run: (args) =>
      attempt(toolText('env.remove'), (canUndo) => {
        const id = removableEnvironment(args)
        canUndo(changeEnvironments(() => removeEnvironment(id)))
        return { applied: true, id }
      }),
  },
]

/**
 * Empty when no environment is selected, and environmentOf then finds none.
 */
const activeId = () => store.getState().activeServerId

/** What the user knows an environment by, whatever the model calls it. */
const titleOf = ({ name, url }: EnvironmentProfile): string => name.trim() || url

/**
 * Undefined for a new environment and for an unknown id, which lets the caller fall back to the
 * name that the model gave.
 */
function knownName({ id }: JsonObject): string | undefined {
  const environment = environmentOf(trimmedArgument(id) ?? '')
  return environment && titleOf(environment)
}

/** Those that a change writes over or leaves, for its card. */
function whatGoes(
  environments: readonly EnvironmentProfile[],
  more?: unknown,
): Pick<ToolQuestion, 'before' | 'about'> {
  // Names need not be unique, so the URL stands beside them. A name of blanks counts as none, and
  // the URL is shown alone.
  const shown = environments.map((environment) =>
    environment.name.trim() ? `${environment.name.trim()} (${environment.url})` : environment.url,
  )
  // before is left out when nothing is lost, but about is there in any case. It has the names
  // untrimmed along with the ids, so it also differs where the shown text would be the same.
  return {
    ...(shown.length > 0 && { before: shown.join(', ') }),
    about: [environments.map(({ id, name, url }) => [id, name, url]), more],
  }
}
