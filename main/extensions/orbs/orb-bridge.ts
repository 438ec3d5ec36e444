/**
 * What a running orb may ask of the app. Its manifest is read anew at each call, so that a permission that the user takes away
 * ends at once.
 */
import type { AppWindow, SystemHost } from '../../../desktop/desktop-shell.ts'
import { CONNECTOR_CATALOG, findConnector } from '../../../window-bridge/connector-catalog.ts'
import type { OrbManifest } from '../../../window-bridge/orbs.ts'
import { isNumber, isRecord, isText, listOf } from '../../../window-bridge/shapes.ts'
import type { ConnectedApps } from '../../connectors/connected-apps.ts'
import type { ConnectorManager } from '../../connectors/connector-manager.ts'
import type { ConnectorSignIns } from '../../connectors/connector-sign-ins.ts'
import type { Pipedream } from '../../connectors/pipedream.ts'
import type { EmbedText } from '../../memory/index.ts'
import type { OrbBrowsers } from './orb-browser.ts'
import type { OrbData } from './orb-data.ts'
import type { VectorRow } from './orb-data-lines.ts'
import type { OrbJobs } from './orb-jobs.ts'
import { fetchForOrb } from './orb-network.ts'
import { processOrbImage } from './orb-pictures.ts'
import type { OrbPipelines } from './orb-pipelines.ts'
import type { OrbStorage } from './orb-storage.ts'
import type { OrbStore } from './orb-store.ts'

/**
 * Known to be a record and nothing more. Each method narrows the fields that it reads.
 */
type Params = Record<string, unknown>
/**
 * Made anew for each call, with the manifest as it was found then. A method must not keep it for
 * later calls.
 */
type Call = { orbId: string; manifest: OrbManifest; params: Params; from: AppWindow }
type Method = (call: Call) => unknown

export type OrbBridgeDependencies = {
  store: OrbStore
  storage: OrbStorage
  data: OrbData
  jobs: OrbJobs
  pipelines: OrbPipelines
  browsers: OrbBrowsers
  system: Pick<SystemHost, 'fetch' | 'notify' | 'readClipboard' | 'writeClipboard'>
  connectorManager: Pick<ConnectorManager, 'listPublicStates' | 'ensureFreshAccessToken'>
  connectorSignIns: Pick<ConnectorSignIns, 'startConnectorOAuth'>
  connectedApps: Pick<ConnectedApps, 'listPipedreamApps' | 'refresh'>
  pipedream: Pick<Pipedream, 'pipedreamProxyRequest'>
  /** Without it there is no search by meaning on this computer. */
  embedText: EmbedText | undefined
  captureScreen: () => Promise<{ dataUrl: string } | null>
  getTheme: () => 'dark' | 'light'
  /**
   * A function and not a path, because the root changes with the account and is compared before
   * and after long work.
   */
  getUserDataRoot: () => string
}

const permissionMessage = (what: string) => `Orb does not have ${what} permission. Add "${what}": true to the manifest.`
/** Before anything else of these namespaces is looked at. */
const GUARDED: Record<string, { permission: string; message: string } | undefined> = {
  db: { permission: 'database', message: permissionMessage('database') },
  ml: { permission: 'ml_access', message: permissionMessage('ml_access') },
  cron: { permission: 'cron_access', message: permissionMessage('cron_access') },
  browser: {
    permission: 'browser_access',
    message: 'Orb does not have browser_access permission. Add it to the manifest.',
  },
}
/**
 * The lengths for a summary where the orb names none.
 */
const SUMMARY = { max: 150, min: 30 }
/** Pipedream gives nobody the access to the services that it connects. A request with this in its place goes through there. */
const PIPEDREAM_TOKEN = /\bpipedream:(\w+)$/

export class OrbBridge {
  readonly #dependencies: OrbBridgeDependencies
  /**
   * Built once and shared by all orbs. What differs between them comes in with each call.
   */
  readonly #methods: Record<string, Method | undefined>

  constructor(dependencies: OrbBridgeDependencies) {
    this.#dependencies = dependencies
    this.#methods = createMethods(dependencies)
  }

  /**
   * The checks run from the broadest to the narrowest: the orb must exist, its manifest must allow
   * the namespace, and the method must be known. As the function is async, a method that throws at
   * once still gives a rejected promise. Params that are no record become an empty one, so that a
   * method which needs a field can name it in its error.
   */
  async call(from: AppWindow, orbId: string, namespace: string, method: string, params: unknown): Promise<unknown> {
    const manifest = this.#dependencies.store.findOrb(orbId)
    if (!manifest) throw new Error('Orb not found')
    // The namespace is a text from the caller. Without hasOwn, "constructor" would find what every
    // object inherits and take it for a guard.
    const guard = Object.hasOwn(GUARDED, namespace) ? GUARDED[namespace] : undefined
    if (guard && !manifest.permissions[guard.permission]) throw new Error(guard.message)
    if (namespace === 'ai') throw new Error(`ai.${method} is no longer available`)
    const name = `${namespace}.${method}`
    const run = Object.hasOwn(this.#methods, name) ? this.#methods[name] : undefined
    if (!run) throw new Error(`Unknown SDK method: ${name}`)
    return run({ from, orbId, manifest, params: isRecord(params) ? params : {} })
  }
}

/**
 * Holds the table from "namespace.method" to its function, along with the helpers that several of
 * them share. Permissions by namespace are checked before a method runs; those that hang on a
 * parameter or on a single method are checked inside it.
 */
function createMethods(dependencies: OrbBridgeDependencies): Record<string, Method | undefined> {
  const { store, storage, data, jobs, pipelines, browsers, system, connectorManager, connectorSignIns } = dependencies
  const { embedText, captureScreen, getTheme, getUserDataRoot, connectedApps, pipedream } = dependencies
  const isAtPipedream = (id: string) => connectedApps.listPipedreamApps().includes(pipedreamSlugOf(id))
  // Connected means signed in here or linked at Pipedream. An id without a state counts as not
  // connected and has no email, unless Pipedream has it.
  const stateOf = (id: string) => {
    const { connected = false, userEmail = null } =
      connectorManager.listPublicStates().find((state) => state.id === id) ?? {}
    return { connected: connected || isAtPipedream(id), userEmail }
  }
  /** The user may just have connected it. */
  const findState = async (id: string) => {
    // The refresh is spared when the connector is known to be connected. The state is read again
    // afterwards, as the refresh may have changed it.
    if (!stateOf(id).connected) await connectedApps.refresh()
    return stateOf(id)
  }
  // Looks like fetch to fetchForOrb, but sends a request with a Pipedream placeholder through the
  // proxy. An authorization of "Bearer pipedream:slack" gives the id "slack"; any other request
  // goes out as it is.
  const fetchAs =
    (manifest: OrbManifest): typeof fetch =>
    async (url, init) => {
      const id = PIPEDREAM_TOKEN.exec(new Headers(init?.headers).get('authorization') ?? '')?.[1]
      if (!id) return system.fetch(url, init)
      // The orb writes this header itself and could name a connector that it never asked a token
      // for, so its right is checked here again.
      requireConnector(manifest, id)
      const request = { url: `${url}`, method: init?.method, body: init?.body as string | undefined }
      const { status, body } = await pipedream.pipedreamProxyRequest({ appSlug: pipedreamSlugOf(id), ...request })
      // A status of 0 carries its reason in the body. Response would refuse that number with a
      // RangeError, and the reason would be lost.
      if (status === 0) throw new Error(body)
      // An empty body has to become null: Response throws when a status such as 204 comes with any
      // body, even an empty text.
      return new Response(body || null, { status, headers: { 'content-type': 'application/json' } })
    }
  // Makes the three methods of "db", which differ in nothing but the call that they pass on. The
  // SQL must be a text that isn't empty, and the parameters are brought into the form that
  // toColumnValues describes.
  const database =
    (method: 'query' | 'run' | 'exec'): Method =>
    ({ orbId, params: { sql, params } }) => {
      return data.call(orbId, method, textFrom(sql, 'SQL is required'), toColumnValues(params))
    }
  // A named model runs in the pipelines, which give one normalised vector for the whole text.
  // Without a name the app's own model is used. Vectors of different models can't be compared, so
  // an orb has to search with the model that it stored with.
  const embed = async (text: string, model?: unknown): Promise<number[]> => {
    if (isText(model)) {
      const options = { pooling: 'mean', normalize: true }
      return toEmbeddingVector(await pipelines.run('feature-extraction', model, text, options))
    }
    if (!embedText) throw new Error('There is no embedding model on this computer')
    return embedText(text)
  }
  /** Texts must end neither with the next user, who has signed in meanwhile, nor in the folder of an orb that was removed. */
  const whileInstalled = (orbId: string) => {
    // Read now, before the long work begins. The function that is returned compares it with the
    // root at the end, so whileInstalled must be called before the first await.
    const root = getUserDataRoot()
    return () => {
      if (root !== getUserDataRoot()) throw new Error('The account has changed')
      if (!store.findOrb(orbId)) throw new Error('Orb not found')
    }
  }
  const tableOf = ({ table }: Params) => (isText(table) && table ? table : 'documents')
  const search = (orbId: string, params: Params, vector: number[]) =>
    data.call(orbId, 'searchVectors', tableOf(params), vector, isNumber(params.topK) ? params.topK : 5)
  // An empty list never reaches the database and counts as a success with 0 rows.
  const add = async (orbId: string, params: Params, rows: VectorRow[]) => {
    if (rows.length > 0) await data.call(orbId, 'addVectors', tableOf(params), rows)
    return { success: true, count: rows.length }
  }

  return {
    'storage.get': ({ orbId, params }) => storage.get(orbId, params.key),
    'storage.set': ({ orbId, params }) => storage.set(orbId, params.key, params.value),
    'storage.delete': ({ orbId, params }) => storage.delete(orbId, params.key),
    'storage.list': ({ orbId }) => storage.list(orbId),

    'network.fetch': ({ manifest, params }) =>
      fetchForOrb(fetchAs(manifest), params.url, params.options, manifest.permissions.network_domains),

    'connectors.list': () => ({
      connectors: CONNECTOR_CATALOG.map(({ id, name, provider, description }) => {
        return { id, name, provider, description, ...stateOf(id) }
      }),
    }),
    'connectors.isConnected': ({ params }) => findState(textFrom(params.connectorId, 'connectorId is required')),
    // The permission comes first, before any state is refreshed. A token of the user's own sign-in
    // is preferred; a connector that is linked at Pipedream gives the placeholder that fetchAs
    // understands, such as "pipedream:slack"; otherwise the token is null.
    async 'connectors.getToken'({ manifest, params }) {
      const id = textFrom(params.connectorId, 'connectorId is required')
      requireConnector(manifest, id)
      const { userEmail } = await findState(id)
      const token = await connectorManager.ensureFreshAccessToken(id)
      return { token: token ?? (isAtPipedream(id) ? `pipedream:${id}` : null), userEmail }
    },
    'connectors.requestConnection'({ from, params }) {
      const id = textFrom(params.connectorId, 'connectorId is required')
      // Checked against the catalog, so that no sign-in starts for an id that isn't in it.
      if (!CONNECTOR_CATALOG.some((connector) => connector.id === id)) throw new Error(`Unknown connector: ${id}`)
      return { requested: connectorSignIns.startConnectorOAuth(from, id) }
    },

    'clipboard.read': async () => ({ text: await system.readClipboard() }),
    async 'clipboard.write'({ params: { text } }) {
      await system.writeClipboard(isText(text) ? text : '')
      return { success: true }
    },
    'notifications.send'({ params: { title, body, options } }) {
      // Options of another shape are taken as none. A subtitle that is no text is left out
      // entirely, as spreading false adds no field.
      const { silent, subtitle } = isRecord(options) ? options : {}
      system.notify({
        title: isText(title) ? title : 'Tarvio',
        body: isText(body) ? body : '',
        silent: silent === true,
        ...(isText(subtitle) && { subtitle }),
      })
      return { success: true }
    },
    async 'screen.capture'({ manifest }) {
      // The namespace "screen" has no entry in GUARDED, so the permission is asked for here,
      // before a picture is taken.
      if (!manifest.permissions.screen_access) throw new Error('Orb does not have screen_access permission')
      const picture = await captureScreen()
      if (!picture) throw new Error('Screen capture is unavailable right now')
      // Run without operations, just to learn the width and height. The picture that goes back is
      // the captured one.
      const { width, height } = await processOrbImage(picture.dataUrl, [])
      return { image: picture.dataUrl, width, height }
    },

    'orbs.list': () => ({
      orbs: store.listOrbs().map(({ id, name, description, tools }) => ({
        id,
        name,
        description,
        tools: tools.map((tool) => ({ name: tool.name, description: tool.description })),
      })),
    }),
    'orbs.callTool'({ params }) {
      const orbId = textFrom(params.orbId, 'Target orbId is required')
      const toolName = textFrom(params.toolName, 'toolName is required')
      const target = store.findOrb(orbId)
      if (!target) throw new Error('Orb not found')
      // Both endings are errors. The first tells the orb that the tool exists but can't be called,
      // the second that its name is wrong.
      if (target.tools.some(({ name }) => name === toolName)) throw new Error('Orb tool calls are no longer supported')
      throw new Error(`Orb "${orbId}" does not define tool "${toolName}"`)
    },

    'db.query': database('query'),
    'db.run': database('run'),
    'db.exec': database('exec'),

    'ml.run'({ params: { task, model, input, options } }) {
      const name = textFrom(task, 'ML task is required')
      return pipelines.run(name, isText(model) ? model : undefined, input, isRecord(options) ? options : {})
    },
    'ml.embed': ({ params }) => embed(textFrom(params.text, 'Text is required for embeddings'), params.model),
    'ml.classify'({ params: { text, model } }) {
      const given = textFrom(text, 'Text is required for classification')
      return pipelines.run('sentiment-analysis', isText(model) ? model : undefined, given)
    },
    'ml.summarize'({ params: { text, model, maxLength, minLength } }) {
      const given = textFrom(text, 'Text is required for summarization')
      return pipelines.run('summarization', isText(model) ? model : undefined, given, {
        max_length: isNumber(maxLength) ? maxLength : SUMMARY.max,
        min_length: isNumber(minLength) ? minLength : SUMMARY.min,
      })
    },
    'ml.unload'({ params }) {
      pipelines.unload(textFrom(params.cacheKey, 'cacheKey is required'))
      return { success: true }
    },

    'vectors.ingest'({ orbId, params }) {
      // All records are checked and their vectors read before the first is stored. One bad record
      // therefore refuses the whole batch and leaves the table as it was.
      const records = documentsFrom(params.records, 'records', 'Record')
      return add(
        orbId,
        params,
        records.map(({ id, text, vector, metadata }) => ({ id, text, vector: toEmbeddingVector(vector), metadata })),
      )
    },
    'vectors.search': ({ orbId, params }) => search(orbId, params, toEmbeddingVector(params.vector)),
    async 'vectors.ingestWithAutoEmbed'({ orbId, manifest, params }) {
      // These methods run a model under the name of "vectors", which the guard of "ml" doesn't
      // see.
      requireMl(manifest)
      const assertInstalled = whileInstalled(orbId)
      const rows: VectorRow[] = []
      for (const { id, text, metadata } of documentsFrom(params.documents, 'documents', 'Document')) {
        // One text after the other, so a long list takes its time. The rows wait in memory and are
        // stored together, and if one text fails none is stored.
        rows.push({ id, text, vector: await embed(text), metadata })
      }
      // Must stay directly before the storing. Another await in between would give the account or
      // the orb time to change after the check.
      assertInstalled()
      return add(orbId, params, rows)
    },
    async 'vectors.searchWithAutoEmbed'({ orbId, manifest, params }) {
      requireMl(manifest)
      const assertInstalled = whileInstalled(orbId)
      const vector = await embed(textFrom(params.query, 'Query text is required'))
      // The query took time as well. Without this check, the search could run in the data of the
      // next user.
      assertInstalled()
      return search(orbId, params, vector)
    },

    'cron.schedule'({ orbId, params }) {
      const jobId = textFrom(params.jobId, 'jobId is required')
      const expression = textFrom(params.expression, 'Cron expression is required')
      return jobs.schedule(orbId, jobId, expression, textFrom(params.action, 'Action is required'))
    },
    'cron.cancel': ({ orbId, params }) => jobs.cancel(orbId, textFrom(params.jobId, 'jobId is required')),
    'cron.list': ({ orbId }) => ({ jobs: jobs.list(orbId) }),

    'browser.automate': ({ params }) => browsers.automate(params.actions, params.options),
    'image.process': ({ params }) => processOrbImage(params.imageBase64, params.operations),
    'theme.current': () => ({ theme: getTheme() }),
    'info.orbId': ({ orbId }) => ({ orbId }),
    'info.version': ({ manifest }) => ({ version: manifest.version }),
  }
}

/**
 * Access is given by name: "connector_access" must be a list that holds this id. Anything else
 * there, even true, grants nothing.
 */
function requireConnector({ permissions }: OrbManifest, id: string) {
  const { connector_access: granted } = permissions
  if (!Array.isArray(granted) || !granted.includes(id)) {
    throw new Error(`Orb does not have permission to access ${id}`)
  }
}

/**
 * A connector that the catalog doesn't know, or that has no slug there, goes by its own id.
 */
function pipedreamSlugOf(connectorId: string): string {
  return findConnector(connectorId)?.pipedreamSlug ?? connectorId
}

function requireMl({ permissions }: OrbManifest) {
  if (!permissions.ml_access) throw new Error(permissionMessage('ml_access'))
}

/**
 * An empty text is refused like a missing one, with the message of the caller.
 */
function textFrom(value: unknown, message: string): string {
  if (!isText(value) || !value) throw new Error(message)
  return value
}

/** One after the other, by the names that they have in the SQL, or a single one without its list. */
function toColumnValues(params: unknown): unknown[] {
  // What is undefined in the page has left a hole, over which "map" would step.
  if (Array.isArray(params)) return Array.from(params, (value, index) => toColumnValue(value, index + 1))
  // Null and undefined mean no parameters, and a single value such as 5 becomes [5]. Bytes are an
  // object too, so they are told apart here; otherwise their positions would be taken for names.
  if (!isRecord(params) || isBytes(params)) return params === undefined || params === null ? [] : [params]
  // The record stays whole as the one argument: { id: 7 } becomes [{ id: 7 }], and its values are
  // found by name.
  return [Object.fromEntries(Object.entries(params).map(([name, value]) => [name, toColumnValue(value, name)]))]
}

/** SQLite would take an object in the first place for names of parameters, and silently give its place to the next value. */
function toColumnValue(value: unknown, name: number | string): unknown {
  if (typeof value === 'object' && value !== null && !isBytes(value)) {
    throw new Error(`Parameter ${name} is a list or an object. Store it as a text, with JSON.stringify`)
  }
  // Undefined becomes NULL. With Array.from above, [1, , 3] gives 1, null, 3, so the values after
  // a hole keep their places.
  return value ?? null
}

/**
 * The view covers typed arrays, Buffer and DataView; a bare ArrayBuffer is no view and needs its
 * own test.
 */
function isBytes(value: unknown): boolean {
  return ArrayBuffer.isView(value) || value instanceof ArrayBuffer
}

type Document = { id: string; text: string; vector?: unknown; metadata?: unknown }

/**
 * Stops at the first bad document and counts from 1 for the reader: index 1 is reported as "Record
 * 2". Vector and metadata are not looked at here.
 */
function documentsFrom(value: unknown, name: string, noun: string): Document[] {
  if (!Array.isArray(value)) throw new Error(`${name} must be an array`)
  return value.map((document, index) => {
    const isSound = isRecord(document) && isText(document.id) && isText(document.text)
    if (!isSound) throw new Error(`${noun} ${index + 1} must include string id and text fields`)
    return document as Document
  })
}

const isVector = listOf(isNumber)

/**
 * Takes the shapes in which a vector arrives: a plain list, a list wrapped in another, or a record
 * with its numbers in "data". [[0.1, 0.2]] gives [0.1, 0.2]. The plain list has to be tried first,
 * or [5] would be unwrapped to 5 and refused. An empty list is no vector, and neither is a list of
 * several.
 */
function toEmbeddingVector(value: unknown): number[] {
  if (isVector(value) && value.length > 0) return value
  if (Array.isArray(value) && value.length === 1) return toEmbeddingVector(value[0])
  // The numbers of a tensor usually lie in a typed array, which Array.isArray turns down; a record
  // passes here when its "data" is a real list.
  if (isRecord(value) && Array.isArray(value.data)) return value.data.map(Number)
  throw new Error('Embedding model did not return a numeric vector')
}
