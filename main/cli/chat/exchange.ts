/** One message to a coding CLI and its answer, as far as the app keeps them: as a note, and as a trace of what was done. */
import type { EventOfType, NormalizedEvent } from '../../../window-bridge/chat.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AutomationRecording, AutomationTraces } from '../../computer-use/traces/automation-traces.ts'
import { readSentPrompt } from '../prompts/sent-prompt.ts'
import type { ExchangeNotes } from './exchange-notes.ts'
import type { CliSendOptions } from './send-options.ts'

export type ExchangeDependencies = {
  notes: ExchangeNotes
  automationTraces: AutomationTraces
  runner: Parameters<AutomationTraces['begin']>[1]
  log: (message: string) => void
}

export class Exchange {
  readonly #saveNote: (answer: string) => void
  readonly #log: (message: string) => void
  #recording: AutomationRecording | undefined
  answer = ''

  constructor(
    { notes, automationTraces, runner, log }: ExchangeDependencies,
    { tabId, prompt, memoryInput, automationTrace }: CliSendOptions & { tabId: string; prompt: string },
  ) {
    this.#log = log
    this.#saveNote = notes.begin(memoryInput ?? readSentPrompt(prompt).text)
    this.#recording = automationTrace && automationTraces.begin({ ...automationTrace, tabId }, runner)
  }

  add(event: NormalizedEvent): void {
    this.#recording?.record(event)
    if (event.type === 'text_chunk') this.answer += event.text
  }

  /** With the last event. Answers what the tab is to hear of the trace. */
  finish(end: EventOfType<'task_complete' | 'error'>): EventOfType<'automation_trace'> | undefined {
    if (end.type === 'task_complete') this.#saveNote(this.answer)
    const recording = this.#recording
    this.#recording = undefined
    try {
      return recording?.save(end.type === 'error' ? end.message : end.result)
    } catch (error) {
      this.#log(`the trace was not saved: ${errorMessage(error)}`)
      return undefined
    }
  }
}
