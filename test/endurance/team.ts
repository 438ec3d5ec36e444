/** A team of agents, to which the user gives jobs, and what the app has to keep of them. */
import { existsSync, globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { isOpen, readRunJobs } from '../../main/agents/manager/queue/run-job.ts'
import { readJsonFile } from '../../main/files/read-json-file.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { Answer } from '../fakes/outside.ts'
import { agentModel, pickAgentTool } from './agent-model.ts'
import { KeptByAgents } from './kept-by-agents.ts'
import type { Random } from './random.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const AGENTS = 4
const SHOWN_OF_TASK = 1_000
/** What a run is about stands at the end; before it, notes of earlier ones. */
const JOB = /Job (\w+)\. Look after the garden\.$/

/** What the user has asked of an agent. */
type Job = {
  agentId: string
  /** Its model has been asked. */
  hasBegun: boolean
  /** It has begun since the app was started last. */
  isUnderWay: boolean
  /** The user was told that it is done. */
  isDone: boolean
  /** The app has noted how it ended. */
  hasEnded: boolean
}

type Options = { random: Random; home: string; inputTokens: number; nextWord: () => string }

export class Team {
  readonly model: Answer
  readonly #options: Options
  readonly #kept = new KeptByAgents()
  /** Names by id. */
  readonly #agents = new Map<string, string>()
  readonly #jobs = new Map<string, Job>()
  readonly #faults: string[] = []
  #channelId = ''
  #jobsDone = 0

  constructor(options: Options) {
    this.#options = options
    const { random, inputTokens, nextWord } = options
    this.model = agentModel({
      random,
      inputTokens,
      nextTool: () =>
        pickAgentTool(random, { channelId: this.#channelId, names: [...this.#agents.values()], text: nextWord() }),
      nextAnswer: () => `The ${nextWord()} are watered.`,
      hearTask: (task) => this.#hearTask(task),
      hearToolResult: (result) => this.#kept.hear(result),
    })
  }

  /** How many jobs were done since the last time, and what the agents have saved. */
  takeCounts(): Record<string, number> {
    const jobs = this.#jobsDone
    this.#jobsDone = 0
    return { jobs, ...this.#kept.takeCounts() }
  }

  /** Hires another agent, or has one do a job and waits for it. */
  async act(page: Page): Promise<void> {
    const { random, nextWord } = this.#options
    if (this.#agents.size < AGENTS) return await this.#hire(page, nextWord())
    const [agentId, name] = [random.pick([...this.#agents.keys()]), nextWord()]
    const job: Job = { agentId, hasBegun: false, isUnderWay: false, isDone: false, hasEnded: false }
    this.#jobs.set(name, job)
    const task = `Job ${name}. Look after the garden.`
    const failure = await page.evaluate(
      async ([id, text, isMessage]) => {
        if (isMessage) return void (await tarvio.messageAgent(id, text))
        const run = await tarvio.executeAgent(id, text)
        return run.success ? undefined : run.error
      },
      [agentId, task, random.chance(0.3)] as const,
    )
    if (failure) throw new Error(`an agent fails: ${failure}`)
    job.isDone = true
    this.#jobsDone++
  }

  /** The app has ended, or the account was left: what was cut off may begin once more. */
  hearOfEnd(): void {
    for (const job of this.#jobs.values()) job.isUnderWay = false
  }

  /** After a start. */
  async findFaults(page: Page): Promise<string[]> {
    const hired = [...this.#agents]
    const agents = await page.evaluate(() => tarvio.listAgents())
    const missing = hired.filter(([id, name]) => !agents.some((agent) => agent.id === id && agent.name === name))
    for (const [id] of missing) this.#agents.delete(id)
    return [
      ...this.#faults.splice(0),
      ...missing.map(([, name]) => `the agent ${name} was hired, and is not there`),
      ...(await this.#kept.findFaults(page)),
      ...this.#findLostJobs(),
    ]
  }

  async #hire(page: Page, name: string) {
    const { agentId, channelId } = await page.evaluate(async (agentName) => {
      const made = await tarvio.spawnAgent({ name: agentName, role: 'Looks after the garden', department: 'Garden' })
      if ('error' in made) throw new Error(made.error)
      const { agentId } = made
      const departments = await tarvio.departmentList()
      if ('error' in departments) throw new Error(departments.error)
      const garden = departments.find(({ agentIds }) => agentIds?.includes(agentId))
      // Whoever comes last leads the others.
      if (garden) await tarvio.assignManager('department', garden.id, agentId)
      const known = (await tarvio.channelsList()).find((channel) => channel.name === 'team')
      const channel = known ?? (await tarvio.channelsCreate({ name: 'team', createdBy: 'user' }))
      await tarvio.channelsAddMember(channel.id, agentId, 'user')
      return { agentId, channelId: channel.id }
    }, name)
    this.#agents.set(agentId, name)
    this.#channelId = channelId
  }

  #hearTask(task: string) {
    const name = JOB.exec(task)?.[1]
    const job = name && this.#jobs.get(name)
    if (!job) return
    const fault = job.isDone ? 'was done, and is done once more' : job.isUnderWay ? 'is done twice at once' : null
    if (fault) this.#faults.push(`job ${name} ${fault}: ${task.slice(-SHOWN_OF_TASK)}`)
    Object.assign(job, { hasBegun: true, isUnderWay: true })
  }

  /** A job that has begun stands in the agent's queue, or among what it has done. The queue forgets what has long ended. */
  #findLostJobs(): string[] {
    const lost: string[] = []
    for (const [name, job] of this.#jobs) {
      if (!job.hasBegun || job.hasEnded) continue
      const [folder = ''] = globSync(join(this.#options.home, '.tarvio/users/*/agents', job.agentId))
      const isListed = (text: string) => text.includes(`Job ${name}.`)
      const queue = readJsonFile(join(folder, 'run-queue.json'))
      const queued = readRunJobs(queue.ok && queue.value, 0).find(({ task }) => isListed(task))
      const ledger = join(folder, 'run-ledger.jsonl')
      job.hasEnded = queued ? !isOpen(queued) : existsSync(ledger) && isListed(readFileSync(ledger, 'utf8'))
      if (!queued && !job.hasEnded) lost.push(name)
    }
    for (const name of lost) this.#jobs.delete(name)
    return lost.map((name) => `job ${name} had begun, and is lost`)
  }
}
