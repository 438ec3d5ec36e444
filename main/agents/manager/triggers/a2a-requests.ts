/** Lets agents of other programs see the agents of this app and hand tasks to them. */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { TaskCoordinator } from '../../runtime/tasks/task-coordinator.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { RunJobOptions } from '../queue/run-job.ts'
import { isLocalAgentHttpAuthorized, sendJson, sendUnauthorized } from './local-agent-server.ts'

/**
 * Also written into the URL of each agent card, so the server has to listen on this port for the
 * cards to lead anywhere.
 */
export const A2A_PORT = 8589

const SHOWN_OF_ROLE = 200
const SHOWN_OF_SKILL = 100

/**
 * Handed in from outside, so that the clock, the loading of agents and the start of runs can be
 * replaced.
 */
type Dependencies = {
  token: string
  agents: LoadedAgents
  /** Resolves once the agents are there. */
  whenReady: () => Promise<void>
  /** The run is stored when this returns. */
  runTask: (agentId: string, task: string, options: RunJobOptions) => void
  now: () => number
}

/**
 * `answer` sets the headers and checks the token, `#route` picks the reply by path and method, and
 * `#takeTask` stores a task and starts its run. Replies come back as status and body and are
 * written in one place, so an error thrown on the way can still become a 500.
 */
export class A2aRequests {
  readonly #dependencies: Dependencies
  /**
   * The time in the last id that was made here, which may run ahead of the clock.
   */
  #lastTaskTime = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The headers are set before the first reply can go out, so a refusal carries them too.
    response.setHeader('Access-Control-Allow-Origin', 'null')
    response.setHeader('Access-Control-Allow-Methods', 'GET, POST, OPTIONS')
    response.setHeader('Access-Control-Allow-Headers', 'Authorization, Content-Type')
    // Cuts off the query: `/health?x=1` is routed as `/health`.
    const [path] = (request.url ?? '').split('?', 1)
    // Before the token is checked, because a browser sends its preflight request without the
    // Authorization header.
    if (request.method === 'OPTIONS') return void response.writeHead(200).end()
    const isHealthCheck = path === '/health'
    if (!isHealthCheck && !isLocalAgentHttpAuthorized(request, this.#dependencies.token)) {
      return sendUnauthorized(response)
    }
    try {
      const { status, body } = await this.#route(request, path ?? '')
      sendJson(response, status, body)
    } catch (error) {
      // To a sender who has broken off this goes nowhere.
      sendJson(response, 500, { error: errorMessage(error) || 'Internal error' })
    }
  }

  async #route(request: IncomingMessage, path: string): Promise<{ status: number; body: object }> {
    const { agents, whenReady } = this.#dependencies
    const { method } = request
    // Answered without waiting for the agents, so while they are still loading the count may be
    // lower than later.
    if (path === '/health') {
      return { status: 200, body: { status: 'ok', protocol: 'a2a', version: '0.1.0', agents: agents.size } }
    }
    await whenReady()
    if (method === 'GET' && path === '/.well-known/agent.json') {
      const working = [...agents].filter(({ config: { status } }) => status !== 'stopped' && status !== 'failed')
      return { status: 200, body: { agents: working.map(({ config }) => buildAgentCard(config)) } }
    }
    // `/agents/ann/tasks` gives `ann` and `/tasks`; `/agents/ann` leaves `tasks` undefined. That
    // one value then decides which method is accepted: POST for a task, GET for a card.
    const [, agentId, tasks] = /^\/agents\/([^/]+)(\/tasks)?$/.exec(path) ?? []
    if (!agentId || method !== (tasks ? 'POST' : 'GET')) return { status: 404, body: { error: 'Not found' } }
    const body = tasks ? await text(request) : '' // first: the agent may be deleted while it comes
    const agent = agents.get(agentId)
    if (!agent) return { status: 404, body: { error: 'Agent not found' } }
    if (!tasks) return { status: 200, body: buildAgentCard(agent.config) }
    // A body that is not JSON throws here and is answered with 500 by `answer`. JSON that is no
    // object gets as far as `#takeTask` and is answered with 400, since it holds no task text.
    return this.#takeTask(agent, JSON.parse(body))
  }

  /**
   * Has no `await` between the look for a known key and `runTask`, so two requests with the same
   * id cannot both pass the check.
   */
  #takeTask(agent: LoadedAgent, given: unknown) {
    const { agents, runTask, now } = this.#dependencies
    const { id: agentId, name } = agent.config
    const body = isRecord(given) ? given : {}
    const task = readTaskText(body)
    if (!task) return { status: 400, body: { error: 'No task text provided' } }
    // A sender who gives an id can send the task again without a second run. Without one, each
    // request gets a new id and so a new run.
    const id = isText(body.id) && body.id ? body.id : this.#createTaskId()
    const sender = isText(body.sender) && body.sender ? body.sender : 'External Agent'
    // Holds the agent as well, so the same id sent to two agents makes two tasks.
    const dedupeKey = `a2a:${agentId}:${id}`

    if (!isKnown(agent, dedupeKey)) {
      // The task gets a run of its own: nobody needs to be woken for the inbox.
      const coordinator = new TaskCoordinator({
        agentDir: agent.agentDir,
        getAgentDir: (otherId) => agents.get(otherId)?.agentDir,
        now,
      })
      // Comes before the run, whose metadata needs the path of the scratchpad.
      const { scratchpadPath } = coordinator.ingestExternalTask(
        { id: agentId, name },
        {
          task,
          taskId: id,
          source: 'a2a',
          from: 'a2a-external',
          fromName: sender,
          ...(isText(body.context) && { context: body.context }),
          ...(isText(body.acceptanceCriteria) && { acceptanceCriteria: body.acceptanceCriteria }),
          metadata: { a2a: true, sender },
        },
      )
      const metadata = { a2a: true, taskId: id, sender, scratchpadPath }
      runTask(agentId, task, { dedupeKey, requestedBy: sender, metadata })
    }
    // A repeated task gets the same kind of answer as a new one, so the sender cannot tell them
    // apart by it.
    const message = { role: 'user', parts: [{ type: 'text', text: task }] }
    return { status: 200, body: { id, status: 'submitted', message } }
  }

  /** Two tasks of one millisecond are still two tasks. */
  #createTaskId(): string {
    // With the clock at 1000, two tasks get 1000 and 1001. If the clock then goes back to 900, the
    // next one gets 1002.
    this.#lastTaskTime = Math.max(this.#dependencies.now(), this.#lastTaskTime + 1)
    return `a2a-${this.#lastTaskTime}`
  }
}

/**
 * Looks at the remembered keys as well as the open jobs; a hit in one of them is enough.
 */
function isKnown({ queue, idempotency }: LoadedAgent, dedupeKey: string): boolean {
  return idempotency.has(dedupeKey) || queue.listOpen().some((job) => job.dedupeKey === dedupeKey)
}

/**
 * Takes the first text that is not empty: the text parts of `message` joined by line breaks, then
 * `task`, then `message` itself when it is a plain string. Parts of another type are passed over.
 */
function readTaskText({ message, task }: Record<string, unknown>): string {
  const parts = isRecord(message) && Array.isArray(message.parts) ? message.parts : []
  const texts = parts.flatMap((part) =>
    isRecord(part) && part.type === 'text' && isText(part.text) ? [part.text] : [],
  )
  return [texts.join('\n'), task, message].find((text): text is string => isText(text) && text !== '') ?? ''
}

function buildAgentCard({ id, name, role }: AgentConfig) {
  return {
    name,
    description: role.slice(0, SHOWN_OF_ROLE),
    url: `http://localhost:${A2A_PORT}/agents/${id}`,
    capabilities: { streaming: false, pushNotifications: false },
    skills: [{ id: 'general', name, description: role.slice(0, SHOWN_OF_SKILL) }],
  }
}
