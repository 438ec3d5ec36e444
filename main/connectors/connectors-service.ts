/**
 * Turns the services that the user has connected into tools for models. Which there are is asked anew for every turn, so they
 * come and go with the services.
 */
import { accessNote, connectorIdOfApp, findConnector, prettifyLabel } from '../../window-bridge/connector-catalog.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { readAnswerStart, requireText } from '../answer-start.ts'
import { cutText, markCut } from '../cut-text.ts'
import type { BuiltinTool, ConnectedContext } from '../engine/index.ts'
import { contentOf } from '../engine/tools/argument-values.ts'
import { defineTools } from '../engine/tools/index.ts'
import { keepWhole } from '../engine/tools/keep-whole.ts'
import { buildMcpToolName, type CustomMcpServerStore, type McpClient, readMcpToolParameters } from '../mcp/index.ts'
import { parseJson } from '../parse-json.ts'
import { acceptedParameters } from '../providers/completions/accepted-tools.ts'
import { MAY_BE_DONE } from '../unanswered-act.ts'
import { describeClickupTimes } from './clickup-texts.ts'
import type { ConnectedApps } from './connected-apps.ts'
import type { ConnectorHealth, ConnectorHealthDaemon } from './connector-health-daemon.ts'
import type { ConnectorManager } from './connector-manager.ts'
import { createCalendarEvent, listCalendarEvents } from './google/calendar.ts'
import { listClassroomCourses, listClassroomCoursework } from './google/classroom.ts'
import { listDriveFiles } from './google/drive.ts'
import { searchGmail, sendGmail } from './google/gmail.ts'
import { type ConnectorToolSpec, GOOGLE_TOOL_SPECS } from './google/google-tool-specs.ts'
import { readText, type ServiceRequest, type ToolArguments } from './google/tool-arguments.ts'
import { CONNECTORS_WITH_TOOLS, healthKeyOf, pipedreamSlugOf } from './pipedream-slugs.ts'
import { adviceFor, WENT_WELL, withEncodedText, withReadableAnswer } from './readable-answers.ts'
import { fetchJsonWithConnector, type ServiceRequestsDependencies } from './service-requests.ts'
import { fetchWithToken } from './token-fetch.ts'

/**
 * Bounds just the service's own words. callTool's request branch puts adviceFor after the cut, so
 * a long error page can't push the advice out.
 */
const MAX_ERROR_LENGTH = 1_000
const MAX_TEXT_LENGTH = 4_000
/** An address may lead to a film. */
const MAX_READ_LENGTH = 40_000_000
/**
 * The spec, the choice in callTool and the one in healthKeyOfTool share this name. If they
 * differed, the call would be taken for a tool of a server and rejected as unknown.
 */
const CONNECTOR_REQUEST = 'tarvio_connector_request'

/**
 * An intersection, since the same object is handed on to fetchWithToken and
 * fetchJsonWithConnector. What is used here but not picked below, such as listPipedreamApps, comes
 * from ServiceRequestsDependencies.
 */
type Dependencies = ServiceRequestsDependencies & {
  connectedApps: Pick<ConnectedApps, 'list'>
  connectorManager: Pick<ConnectorManager, 'listPublicStates'>
  healthDaemon: Pick<ConnectorHealthDaemon, 'getHealth' | 'forceRecheck'>
  mcpClient: Pick<McpClient, 'getAllDiscoveredTools' | 'callTool'>
  customMcpServerStore: Pick<CustomMcpServerStore, 'has'>
}

/**
 * Offers tools as specs and runs them by name. It keeps nothing between calls: connections, health
 * and the tools of servers are read again each time, so a tool that was offered may be refused by
 * callTool if its service has broken or gone since.
 */
export class ConnectorsService {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** With the tools of the MCP servers that the user has added. */
  getConnectedToolSpecs(): ConnectorToolSpec[] {
    // The names come from the same list in which #callServerTool looks them up, so the two can't
    // drift apart.
    const ofServers = this.#listServerTools().map(({ name, serverId, tool }) => ({
      name,
      description: tool.description || `Tool from custom MCP server ${serverId}`,
      // The coding CLIs refuse all tools together with one that they, or their models, don't accept.
      inputSchema: acceptedParameters(readMcpToolParameters(tool.inputSchema), 'claude'),
    }))
    return [...this.getServiceToolSpecs(), ...ofServers]
  }

  /** Those of the connected services alone. */
  getServiceToolSpecs(): ConnectorToolSpec[] {
    const { connectedApps, healthDaemon } = this.#dependencies
    const connected = connectedApps.list()
    // The list of connected apps may hold a service under its own id or under its Pipedream slug,
    // so both are compared. Each id in CONNECTORS_WITH_TOOLS needs a slug, which the `!` takes for
    // granted.
    const namesOf = (id: (typeof CONNECTORS_WITH_TOOLS)[number]) => [id, pipedreamSlugOf(id)!]
    const ofGoogle = CONNECTORS_WITH_TOOLS.filter(
      (id) => namesOf(id).some((name) => connected.includes(name)) && !isBroken(healthDaemon.getHealth(id).state),
    ).flatMap((id) => GOOGLE_TOOL_SPECS[id])
    // The tool for Drive only lists the newest files. Others are found, and all are read, with requests.
    const served = CONNECTORS_WITH_TOOLS.filter((id) => id !== 'drive').flatMap(namesOf)
    // With gmail, drive and trello connected, this leaves drive and trello. Drive thus has both
    // its own tool and requests. A broken Gmail is left out here too, because `served` doesn't
    // depend on health: it gets neither its tools nor requests.
    const others = connected.filter((name) => !served.includes(name))
    return [...ofGoogle, ...(others.length > 0 ? [connectorRequestSpec(others)] : [])]
  }

  /** For a chat to which no server and no service gives any tool, although the user has connected an account. */
  getFallbackTools(contexts: ConnectedContext[]): BuiltinTool[] {
    const accountOf = (connectorId: string) => {
      // A context without a token counts as not connected. One with neither an email nor a name
      // yields no account either, and then its tool is not offered.
      const context = contexts.find(({ id, accessToken }) => id === connectorId && accessToken)
      return context && (context.userEmail || context.name)
    }
    const gmail = accountOf('gmail')
    const classroom = accountOf('classroom')
    return defineTools({
      ...(gmail && {
        // The empty arguments keep a connectorId sent by the model from choosing another
        // connector, so the mails belong to the service whose account is named beside them.
        gmail_read_inbox: async (args, { signal }) => ({
          account: gmail,
          ...(await searchGmail(this.#requestOf('gmail', {}, signal), args)),
        }),
      }),
      ...(classroom && {
        classroom_list_coursework: async (args, { signal }) => ({
          account: classroom,
          ...(await listClassroomCoursework(this.#requestOf('classroom', {}, signal), args)),
        }),
      }),
    })
  }

  /** What can be expected to fail is answered as a record with `error`; the rest rejects with a sentence for the model. */
  async callTool(name: string, args: ToolArguments, signal?: AbortSignal): Promise<unknown> {
    // Health is looked at before anything is sent, which is what lets reconnectRecord say that
    // nothing was done. Tools of MCP servers have no key and skip the check.
    const key = this.healthKeyOfTool(name, args)
    const health = key === null ? null : this.#dependencies.healthDaemon.getHealth(key)
    if (health && isBroken(health.state)) return reconnectRecord(health)
    if (name === CONNECTOR_REQUEST) return this.#genericConnectorRequest(args, signal)
    const googleTool = GOOGLE_TOOLS.get(name)
    // The arguments are read twice: #requestOf takes connectorId from them, the tool itself the
    // rest.
    if (googleTool) return googleTool.run(this.#requestOf(googleTool.connectorId, args, signal), args)
    return this.#callServerTool(name, args, signal)
  }

  /** Whose health a call depends on; null for a tool of an MCP server. */
  healthKeyOfTool(name: string, { app }: ToolArguments): string | null {
    if (name !== CONNECTOR_REQUEST) return GOOGLE_TOOLS.get(name)?.connectorId ?? null
    // Without a key the health check is skipped, and the request itself then decides what to make
    // of the missing app.
    if (!isText(app)) return null
    const id = app.trim()
    // A service connected with the user's own access is watched under its plain id. For any other
    // app, healthKeyOf turns the slug into the key.
    const isOwn = this.#dependencies.connectorManager
      .listPublicStates()
      .some((state) => state.connected && state.id === id)
    return isOwn ? id : healthKeyOf(id)
  }

  /**
   * Calls the imported function of the same name, not itself. Unlike callTool, it doesn't look at
   * health first and takes no signal, so a caller can't abort it.
   */
  listDriveFiles(args: ToolArguments) {
    return listDriveFiles(this.#requestOf('drive', args), args)
  }

  listClassroomCourses(args: ToolArguments) {
    return listClassroomCourses(this.#requestOf('classroom', args), args)
  }

  /** Names them for a model. */
  getConnectedServicesSummary(): string {
    const { connectorManager, connectedApps, healthDaemon } = this.#dependencies
    const noteOf = (key: string) => accessNote(healthDaemon.getHealth(key).state)
    const states = connectorManager.listPublicStates().filter(({ connected }) => connected)
    // Each connected state must have its connector in the catalog, or the `!` fails here and no
    // summary is made.
    const own = states.map(({ id, userEmail }) => {
      return findConnector(id)!.name + (userEmail ? ` (${userEmail})` : '') + noteOf(id)
    })
    const ofPipedream = connectedApps.listPipedreamApps().flatMap((slug) => {
      const id = connectorIdOfApp(slug)
      // A service connected in both ways is named once, as the user's own connection, which can
      // also tell the email.
      const isOwn = states.some((state) => state.id === id)
      return isOwn ? [] : (findConnector(id)?.name ?? prettifyLabel(id)) + noteOf(healthKeyOf(slug))
    })
    return [...own, ...ofPipedream].join(', ') || 'none'
  }

  /** A page may name another connector of Google. Models could too, and the token of no other service may reach Google. */
  #requestOf(usualId: string, { connectorId }: ToolArguments, signal?: AbortSignal): ServiceRequest {
    const id = readText(connectorId) || usualId
    const isGoogles = findConnector(id)?.provider === 'google'
    // An id that the catalog doesn't know has no provider and is refused as well. This throws
    // before any request exists; from listDriveFiles and listClassroomCourses, which are not
    // async, it reaches the caller as an exception rather than a rejected promise.
    if (!isGoogles) throw new Error(`${findConnector(id)?.name ?? id} is not connected in Tarvio.`)
    return fetchJsonWithConnector(id, this.#dependencies, signal)
  }

  /** With the user's own access to the service, or through Pipedream. */
  async #genericConnectorRequest(args: ToolArguments, signal?: AbortSignal) {
    const { connectedApps, pipedream } = this.#dependencies
    const app = readText(args.app)
    const url = readText(args.url)
    const method = readText(args.method).toUpperCase() || 'GET'
    const connected = connectedApps.list()
    if (!app) throw new Error('Missing required "app" parameter (e.g. trello, slack, notion)')
    if (!url) throw new Error('Missing required "url" parameter (the full API endpoint URL)')
    // The name must match an entry exactly. The error lists the entries, so that a model can
    // correct itself and call again.
    if (!connected.includes(app)) {
      throw new Error(`App "${app}" is not connected via Pipedream. Connected apps: ${connected.join(', ')}`)
    }
    const body = contentOf(args.body) // some models write an object
    const request = { method, ...(body && { body: withEncodedText(url, body) }) }
    // The user's own token goes first; without a response from it, the request goes through
    // Pipedream. The signal reaches only the direct way.
    const response = await fetchWithToken(app, url, { ...request, ...(signal && { signal }) }, this.#dependencies)
    // Both ways end in the same three fields, so the code below needn't know which one was taken.
    // MAX_READ_LENGTH bounds just the direct one.
    const answer = response
      ? { ok: response.ok, status: response.status, body: await readAnswerStart(response, MAX_READ_LENGTH) }
      : await pipedream.pipedreamProxyRequest({ appSlug: app, url, ...request })
    if (!answer.ok) {
      return {
        error: true,
        status: answer.status,
        message: cutText(answer.body, MAX_ERROR_LENGTH) + adviceFor(answer.status),
      }
    }
    const data = parseJson(await withReadableAnswer(url, answer.body))
    // Compared with undefined because null, false and 0 are JSON too and count as answers.
    if (data !== undefined) return data
    const text = requireText(answer.body)
    // The whole text is handed over before the cut. Of 10,000 characters, keepWhole gets all and
    // the model sees the marked start; at exactly 4,000 nothing is kept, and spreading `false`
    // adds no field.
    const rest = text.length > MAX_TEXT_LENGTH && (await keepWhole(text))
    // `text` comes after the spread, so the cut one wins over a field of that name. An answer with
    // no text still tells the model that the request succeeded.
    return { ...rest, text: markCut(text, MAX_TEXT_LENGTH) || WENT_WELL }
  }

  async #callServerTool(name: string, args: ToolArguments, signal?: AbortSignal) {
    const called = this.#listServerTools().find((tool) => tool.name === name)
    if (!called) throw new Error(`Unknown connector tool: ${name}`)
    // The server knows the tool by its own name; the built one exists just for models.
    const result = await this.#dependencies.mcpClient.callTool(called.serverId, called.tool.name, args, signal)
    return result.isError === true ? { error: true, message: describeServerError(result) } : result
  }

  /** A coding CLI that lives on has its own connections, also to a server that the user has deleted in the app since. */
  #listServerTools() {
    const { mcpClient, customMcpServerStore } = this.#dependencies
    const tools = mcpClient.getAllDiscoveredTools()
    // Taken once each, so that the store is asked per server and not per tool.
    const servers = [...new Set(tools.map(({ serverId }) => serverId))]
    const added = servers.filter((id) => id.startsWith('custom:') && customMcpServerStore.has(id))
    const named = tools
      .filter(({ serverId }) => added.includes(serverId))
      .map(({ serverId, tool }) => ({ name: buildMcpToolName(serverId, tool.name), serverId, tool }))
    const names = new Set<string>()
    // The left size is read before `add` runs, so the order matters. A new first name gives 0 < 1
    // and stays; the same name again gives 1 < 1 and goes. The first tool of a name wins, here and
    // in #callServerTool.
    return named.filter(({ name }) => names.size < names.add(name).size) // each name once
  }
}

/**
 * The names must equal those in GOOGLE_TOOL_SPECS, or callTool would look for an offered tool
 * among the servers. connectorId is both the health key and the connector used when the arguments
 * name none.
 */
const GOOGLE_TOOLS = new Map([
  ['tarvio_gmail_search', { connectorId: 'gmail', run: searchGmail }],
  ['tarvio_gmail_send', { connectorId: 'gmail', run: sendGmail }],
  ['tarvio_calendar_list_events', { connectorId: 'calendar', run: listCalendarEvents }],
  ['tarvio_calendar_create_event', { connectorId: 'calendar', run: createCalendarEvent }],
  ['tarvio_drive_list_files', { connectorId: 'drive', run: listDriveFiles }],
  ['tarvio_classroom_list_courses', { connectorId: 'classroom', run: listClassroomCourses }],
  ['tarvio_classroom_list_coursework', { connectorId: 'classroom', run: listClassroomCoursework }],
] satisfies [string, { connectorId: string; run: (request: ServiceRequest, args: ToolArguments) => Promise<object> }][])

function isBroken(state: string) {
  return state === 'stale' || state === 'dead'
}

function reconnectRecord({ connectorId, state, lastError }: ConnectorHealth) {
  const name = findConnector(connectorId)?.name ?? prettifyLabel(connectorId)
  const message = `Nothing was done: ${name}${accessNote(state)}`
  // Only a dead connection asks for `reconnect`; for a stale one `false` is spread, which adds
  // nothing.
  const remedy = state === 'dead' && { action: 'reconnect' }
  return { error: true, message, ...remedy, connectorId, healthError: lastError }
}

/** Servers tell the reason as text in `content`. */
function describeServerError({ message, code, content }: Record<string, unknown>): string {
  // Comes first, since a message from the server would otherwise hide that the act may have been
  // done.
  if (code === 'TIMEOUT') return `The server gave no answer. ${MAY_BE_DONE}`
  // The first text that isn't empty, so a code that is a number is passed over and `content` is
  // tried next.
  const known = [message, code].find((text) => isText(text) && text)
  if (isText(known)) return known
  const texts = Array.isArray(content) ? content.map((item) => isRecord(item) && item.text).filter(isText) : []
  return texts.join('\n').trim() || 'Custom MCP tool error'
}

function connectorRequestSpec(connected: string[]): ConnectorToolSpec {
  const apps = connected.join(', ')
  return {
    name: CONNECTOR_REQUEST,
    description:
      'Make an authenticated API request to any connected service via Tarvio connectors. Pipedream handles OAuth automatically. ' +
      `Currently connected apps: ${apps}. Use this tool to read, create, update, or delete data in any connected service. You ` +
      'must know the API endpoint for the service (e.g. Trello REST API, Slack Web API, Notion API, GitHub API).' +
      describeClickupTimes(connected),
    inputSchema: {
      type: 'object',
      properties: {
        app: { type: 'string', description: `The app slug to call. Available: ${apps}` },
        url: {
          type: 'string',
          description: 'Full API URL to call (e.g. https://api.trello.com/1/members/me/boards)',
        },
        method: {
          type: 'string',
          enum: ['GET', 'POST', 'PUT', 'DELETE', 'PATCH'],
          description: 'HTTP method. Defaults to GET.',
        },
        body: { type: 'string', description: 'Optional JSON request body for POST/PUT/PATCH.' },
      },
      required: ['app', 'url'],
    },
  }
}
