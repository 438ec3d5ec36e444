/** The choices that follow the user to other computers. Applied there, they are no choice of that computer. */
import type { AssistantMode } from '../../../window-bridge/chat.ts'
import { isBoolean, isRecord, isText, oneOf } from '../../../window-bridge/shapes.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { cliOfMode } from '../../chat/models/coding-clis.ts'
import { pushSessionSettingsOnChange, sessionExtras } from '../session-settings.ts'
import type { SessionStore } from '../session-store.ts'
import type { ChatMode } from '../session-tab.ts'
import { pushSettingsOnChange, type ThemeStore } from '../theme-store.ts'
import type { CloudClient } from './cloud-client.ts'
import type { SyncSettingsRecord } from './rows.ts'

const isThemeMode = oneOf('light', 'dark', 'system')
const isAssistantMode = oneOf<AssistantMode>('chat', 'code', 'agent')
/** An orb is built in its tab alone. Here the mode would only keep the prompts from the coding CLI that answers them. */
const isChatMode = oneOf<ChatMode>('chat', 'code', 'codex', 'gemini')

type Dependencies = {
  client: CloudClient
  bridge: Pick<TarvioBridge, 'setGhostMode'>
  theme: ThemeStore
  sessions: SessionStore
}

export class SettingsSync {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** For as long as the page lives. */
  follow(): void {
    const { client, theme, sessions } = this.#dependencies
    const readSettings = () => {
      const { themeMode, isDark, soundEnabled, expandedUI } = theme.getState()
      return { themeMode, isDark, soundEnabled, expandedUI, extra: sessionExtras(sessions.getState()) }
    }
    let before = readSettings()
    const push = () => {
      const settings = readSettings()
      const [now, then] = [settings, before].map(({ extra, ...others }) => ({ ...others, ...extra }))
      before = settings
      client.pushSettings(settings, onlyChanged(now!, then!))
    }
    pushSettingsOnChange(theme, push)
    pushSessionSettingsOnChange(sessions, push)
  }

  applySettings(record: SyncSettingsRecord): void {
    const { client } = this.#dependencies
    const payload = client.combineSettings(record)
    if (!isRecord(payload)) return
    client.withoutPushing(() => {
      this.#applyTheme(payload)
      if (isRecord(payload.extra)) this.#applyExtras(payload.extra)
    })
  }

  #applyTheme({ themeMode, soundEnabled, expandedUI }: Record<string, unknown>) {
    const theme = this.#dependencies.theme.getState()
    if (isThemeMode(themeMode)) theme.setThemeMode(themeMode)
    if (isBoolean(soundEnabled)) theme.setSoundEnabled(soundEnabled)
    if (isBoolean(expandedUI)) theme.setExpandedUI(expandedUI)
  }

  #applyExtras({ assistantMode, permissionMode, ghostMode, preferredModel, chatMode }: Record<string, unknown>) {
    const session = this.#dependencies.sessions.getState()
    if (isAssistantMode(assistantMode)) session.setAssistantMode(assistantMode)
    if (isText(permissionMode)) session.setPermissionMode(permissionMode)
    // Without a model a CLI answers, or nothing was chosen there: then what answers here stays.
    if (isText(preferredModel)) session.setPreferredModel(preferredModel)
    else if (isChatMode(chatMode) && cliOfMode(chatMode)) session.setPreferredModel(null)
    if (isChatMode(chatMode) && chatMode !== session.chatMode) session.setChatMode(chatMode)
    if (isBoolean(ghostMode) && ghostMode !== session.ghostMode) void this.#hideWindow(ghostMode)
  }

  /** Not every system can hide it from shared screens, and the page must not claim it. */
  async #hideWindow(wanted: boolean) {
    const { client, bridge, sessions } = this.#dependencies
    const ghostMode = await bridge.setGhostMode(wanted).catch(() => undefined)
    if (isBoolean(ghostMode)) client.withoutPushing(() => sessions.setState({ ghostMode }))
  }
}

/** What was there before. Who answers in the chat is told by three of them together. */
function onlyChanged(now: Record<string, unknown>, before: Record<string, unknown>): Record<string, unknown> {
  const isChanged = (name: string) => now[name] !== before[name]
  const together = ['assistantMode', 'preferredModel', 'chatMode']
  const isWanted = (name: string) => (together.includes(name) ? together.some(isChanged) : isChanged(name))
  return Object.fromEntries(Object.entries(before).filter(([name]) => isWanted(name)))
}
