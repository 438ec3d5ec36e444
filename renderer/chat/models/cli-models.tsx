/*
 * Offers the models of the three coding CLIs in the model menu, and has their accounts checked
 * when it first appears. Picks go straight to `modelChoice`, with no callback from the parent.
 */
import { useEffect } from 'react'
import { MenuDivider } from '../../kit/index.ts'
import { ClaudeLogoMark, GeminiLogoMark, OpenAILogoMark } from '../../logos/index.ts'
import { modelChoice, useCliAccounts } from '../../stores.ts'
import { CODING_CLIS } from './coding-clis.ts'
import { CliModelsRow } from './model-rows.tsx'

/**
 * The keys are the `chatMode` values of `CODING_CLIS`, so a mark can be found by the mode of a
 * chat.
 */
export const CLI_MARKS = { code: ClaudeLogoMark, codex: OpenAILogoMark, gemini: GeminiLogoMark }

/**
 * Goes by position: the order here must stay that of `CODING_CLIS`.
 */
const [claudeCode, codex, geminiCli] = CODING_CLIS

export function CliModelSections() {
  const { pick } = modelChoice
  useEffect(() => {
    const { checked, check } = useCliAccounts.getState()
    // Skipped when the accounts are already checked, so reopening the menu does not repeat it. The
    // rows do not wait for the result.
    if (!checked) void check()
  }, [])
  return (
    <>
      <MenuDivider />
      <CliModelsRow
        cli={claudeCode}
        icon={ClaudeLogoMark}
        modelIcon={ClaudeLogoMark}
        title="Requires a supported Claude plan or Console account."
        onPick={pick}
      />
      <CliModelsRow
        cli={geminiCli}
        icon={GeminiLogoMark}
        modelIcon={GeminiLogoMark}
        title="Uses your Google account quota."
        onPick={pick}
      />
      <CliModelsRow cli={codex} icon={OpenAILogoMark} title="Uses your ChatGPT plan quota." onPick={pick} />
    </>
  )
}
