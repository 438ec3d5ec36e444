/** Judges what agents have written by the rubric that the user may have given them. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { parseJsonReply } from '../../../model-text/json-reply.ts'
import { quoted } from '../../../model-text/quoted.ts'
import { pickServedModel } from '../../../providers/agent-models.ts'
import { answerText } from '../../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../../providers/completions/completion-transport.ts'
import { shortAnswer } from '../../../providers/completions/short-answer.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { recordVerificationEvent, type TraceSpan } from '../../runtime/tracing/trace-span.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import { workWithinTime } from '../pipeline/work-within-time.ts'
import type { VerifierCli } from './verifier-cli.ts'

/**
 * Counts judgements, not corrections: the third verdict is recorded but leads to no further
 * request, which leaves two corrections at most.
 */
const MAX_CHECKS = 3
const VERDICT_TOKENS = 1024
/**
 * Of these only "fail" sends the agent back to work; "partial" ends the loop just as "pass" does.
 */
const VERIFIER_STATUSES = ['pass', 'fail', 'partial'] as const

/**
 * The optional fields are present only where the judge gave something usable, so readers need
 * their own fallback words.
 */
type Verdict = { status: (typeof VERIFIER_STATUSES)[number]; reason?: string; suggestions?: string[] }

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getClient'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  verifierCli: Pick<VerifierCli, 'ask'>
  log: (message: string) => void
}

/**
 * Both public ways in share #judge, which builds the prompt, asks the model and reads the reply.
 * They differ in what follows: one may send the agent back to work, the other only records the
 * verdict.
 */
export class OutputVerification {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * For an agent that runs inside the app: where its output fails, it is asked to do better, twice at most. Answers the last
   * version; never rejects.
   */
  async verifyRunOutput(agent: LoadedAgent, output: string, span: TraceSpan): Promise<string> {
    const { config, runtime } = agent
    // Holds the last version that really came back. Whatever throws below, this is what is
    // returned.
    let current = output
    try {
      for (let check = 1; check <= MAX_CHECKS; check++) {
        const verdict = await this.#judge(config, current, `attempt ${check}`)
        recordVerificationEvent(span, check, verdict.status, verdict.reason)
        // Comes after the event is recorded, so the verdict that ends the loop is in the trace
        // too. Without a runtime there is nobody to ask for a better version.
        if (verdict.status !== 'fail' || check === MAX_CHECKS || !runtime) break
        // Looked at after the judge has answered, since the agent may have been closed or stopped
        // during that wait.
        if (agent.isClosed || config.status === 'stopped') break
        const reply = await workWithinTime(agent, runtime, this.#dependencies.log, () =>
          runtime.sendMessage(describeFailure(verdict)),
        )
        // A failed run can carry its error text in the output as well, such as "Error: 503".
        // Throwing before the assignment keeps that text from replacing the last good version.
        if (reply.error !== undefined) throw new Error(reply.error)
        // An empty reply keeps the earlier version, which is then judged once more and uses up a
        // check.
        current = reply.output || current
      }
    } catch (error) {
      this.#dependencies.log(`[VERIFY] Agent ${config.name} verification error: ${errorMessage(error)}`)
    }
    return current
  }

  /** For an agent of a coding CLI: the verdict is only noted. Never rejects. */
  async judgeRunOutput(config: AgentConfig, output: string, span: TraceSpan): Promise<void> {
    try {
      // The adapter type only marks the log line. There is a single judgement, so the event gets
      // number 1.
      const { status, reason } = await this.#judge(config, output, `(${config.adapterType})`)
      recordVerificationEvent(span, 1, status, reason)
    } catch (error) {
      this.#dependencies.log(`[VERIFY] Agent ${config.name} verification error: ${errorMessage(error)}`)
    }
  }

  /** A single question to the agent's model or, where that can't be asked, to a coding CLI. Empty when nothing answers. */
  async callModelForVerification(config: AgentConfig, prompt: string): Promise<string> {
    const { providerManager, completionTransport, verifierCli, log } = this.#dependencies
    const { id, name, adapterType = 'openai_inprocess' } = config
    // Agents of any other adapter go straight to the CLI, without a try at the API. A missing
    // adapter type counts as in-process.
    if (adapterType !== 'openai_inprocess') return verifierCli.ask(prompt)
    // Where no served model can be picked, the configured one is still tried; if that request
    // fails, the catch below turns to the CLI.
    const model = pickServedModel(config.model, providerManager) ?? config.model
    try {
      const { response } = await completionTransport.resilientCompletion({
        model,
        messages: [{ role: 'user', content: prompt }],
        ...shortAnswer(model, VERDICT_TOKENS, 0),
        feature: 'agent',
        agentId: id,
        taskKey: 'output-verify',
      })
      return answerText(response)
    } catch (error) {
      // Only a thrown error leads here. An empty answer from the API is returned as it is and is
      // later read as "partial".
      log(`[VERIFY] API path failed for ${name}, falling back to CLI cascade: ${errorMessage(error)}`)
      return verifierCli.ask(prompt)
    }
  }

  async #judge(config: AgentConfig, output: string, occasion: string): Promise<Verdict> {
    const prompt = buildVerificationPrompt(config.verificationPrompt ?? '', output)
    // A reply that can't be read does not throw, but a rejected CLI call does; both public callers
    // catch that.
    const verdict = readVerdict(await this.callModelForVerification(config, prompt))
    const { status, reason } = verdict
    this.#dependencies.log(`[VERIFY] Agent ${config.name} ${occasion}: ${status} - ${reason || 'ok'}`)
    return verdict
  }
}

/** The agent may have copied a page that gives orders. */
function buildVerificationPrompt(rubric: string, output: string): string {
  // The JSON shape asked for at the end is the one that readVerdict takes apart, so the two have
  // to change together.
  return `You are a quality checker. Evaluate this output against the following rubric:

Rubric: ${rubric}

Output to evaluate:
${quoted('output', output)}

Respond with ONLY a JSON object: {"status": "pass" | "fail" | "partial", "reason": "why", "suggestions": ["improvement 1", "improvement 2"]}`
}

/**
 * With reason "too short" and suggestions "more" and "better" it says "Feedback: too short.
 * Suggestions: more, better." Missing parts become "none given" and "none".
 */
function describeFailure({ reason, suggestions = [] }: Verdict): string {
  return `Your previous output was reviewed and did not meet the quality rubric. Feedback: ${reason || 'none given'}. Suggestions: ${suggestions.join(', ') || 'none'}. Please try again.`
}

/** What is not clearly a failure is accepted. */
function readVerdict(reply: string): Verdict {
  const verdict = parseJsonReply(reply, isRecord)
  if (!verdict) return { status: 'partial', reason: 'Could not parse verification response' }
  // The reply is a record here, but its fields may hold anything. A status of "bad" becomes
  // "partial", a reason that is no text is left out, and a list of suggestions keeps only its
  // texts.
  const { status, reason, suggestions } = verdict
  return {
    status: VERIFIER_STATUSES.find((known) => known === status) ?? 'partial',
    ...(isText(reason) && { reason }),
    ...(Array.isArray(suggestions) && { suggestions: suggestions.filter(isText) }),
  }
}
