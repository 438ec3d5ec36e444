/** How the agents look in the office scene. New figures are drawn by the office server, a program of its own. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { AgentSprites } from '../../../agents/manager/data/agent-sprites.ts'
import type { SideBackends } from '../../../app/side-backends.ts'
import { OFFICE_PORT, requireOwnPort } from '../../../own-port.ts'
import { textOf } from '../argument-values.ts'
import type { ToolExecutors } from '../define-tools.ts'
import type { AgentToolKit } from './agent-tool-kit.ts'

const OFFICE_SERVER = `http://127.0.0.1:${OFFICE_PORT}/api/generate`
/** The office that the pages show. */
const OFFICE_WORLD = 'cozy-startup'
/**
 * Follows the appearance in each prompt: "a knight" is sent as "a knight - pixel art character
 * sprite sheet, …".
 */
const STYLE = 'pixel art character sprite sheet, 32x32, walk cycle, retro game style'
/**
 * The names that edit_character accepts as sprite, compared exactly, so "Nova" is refused.
 */
const STOCK_SPRITES = ['morty', 'dexter', 'nova', 'rio']

/**
 * The environment and fetch are handed in, so a caller can replace both without touching the
 * globals.
 */
type Dependencies = {
  agentSprites: Pick<AgentSprites, 'setAgentSprite'>
  sideBackends: Pick<SideBackends, 'openOffice'>
  environment: NodeJS.ProcessEnv
  fetch: typeof fetch
}

export function createSpriteTools(kit: AgentToolKit, { agentSprites, sideBackends, environment, fetch }: Dependencies) {
  // Both tools draw through here. The key and the appearance are checked before the office is
  // opened, so a call that lacks either starts nothing.
  const generate = async (agentId: string, appearance: string, signal: AbortSignal) => {
    const { FAL_API_KEY: falKey } = environment
    if (!falKey) {
      throw new Error('FAL_API_KEY is not set. Set it in your environment variables to enable character generation.')
    }
    if (!appearance) throw new Error('appearance is required.')
    await sideBackends.openOffice()
    try {
      // When the answer names no sprite, the agent gets a name made from its id: agent "a1" gets
      // "custom-a1".
      const sprite =
        (await requestSprite({ prompt: `${appearance} - ${STYLE}`, falKey }, fetch, signal)) ?? `custom-${agentId}`
      // Reached only after the request succeeded, so a failed one leaves the agent with the sprite
      // it had.
      agentSprites.setAgentSprite(agentId, sprite)
      return sprite
    } catch (error) {
      // The check above guarantees a key that is not empty. Replacing an empty string would put
      // "[key]" between all the letters of the message.
      throw new Error(errorMessage(error).replaceAll(falKey, '[key]')) // the server may quote the request
    }
  }

  return {
    generate_character: kit.tool(async (args, { signal }) => {
      const { id, name } = kit.requireAgent(args)
      // Only the wording of the answer uses the name the model gave. The sprite is stored under
      // the id.
      const agent = textOf(args['agent_name']) || name
      const appearance = textOf(args['appearance']).trim()
      const sprite = await generate(id, appearance, signal)
      const message = `Generated character for "${agent}" with appearance: ${appearance}`
      return { success: true, agent, sprite, message }
    }),

    edit_character: kit.tool(async (args, { signal }) => {
      const { id, name } = kit.requireAgent(args)
      const agent = textOf(args['agent_name']) || name
      const [stock, appearance] = [textOf(args['sprite']).trim(), textOf(args['appearance']).trim()]
      // Appearance wins when both are given, and the stock name is then not even checked.
      if (appearance) {
        const sprite = await generate(id, appearance, signal)
        const message = `Generated new character for "${agent}" with appearance: ${appearance}`
        return { success: true, agent, sprite, message }
      }
      if (!stock) {
        const choices = STOCK_SPRITES.join(', ')
        return { error: `Provide either sprite (${choices}) or appearance (description for generation).` }
      }
      if (!STOCK_SPRITES.includes(stock)) {
        return { error: `Invalid sprite name "${stock}". Choose from: ${STOCK_SPRITES.join(', ')}` }
      }
      agentSprites.setAgentSprite(id, stock)
      return { success: true, agent, sprite: stock, message: `Changed "${agent}" character to ${stock}.` }
    }),
  } satisfies ToolExecutors
}

/** Takes as long as the server does. Undefined when its answer names no sprite. */
async function requestSprite(
  request: { prompt: string; falKey: string },
  fetchIt: typeof fetch,
  signal: AbortSignal,
): Promise<string | undefined> {
  // Comes before the request because the body carries the key: if this rejects, nothing is sent.
  await requireOwnPort(OFFICE_PORT)
  const response = await fetchIt(OFFICE_SERVER, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ type: 'character', ...request, worldId: OFFICE_WORLD }),
    signal,
  })
  if (!response.ok) {
    // A body that cannot be read must not hide the status, which is the more useful half of the
    // message.
    const text = await response.text().catch(() => 'unknown error')
    throw new Error(`Character generation failed (${response.status}): ${text}`)
  }
  const answer: unknown = await response.json()
  if (!isRecord(answer)) return undefined
  // The first that is text and not empty: { sprite: "", name: "a7" } gives "a7".
  return [answer['sprite'], answer['name']].find((name): name is string => isText(name) && name !== '')
}
