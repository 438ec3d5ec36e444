import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentConfig } from '../../agent-config.ts'
import { applyAgentProviderPolicy, chooseWay } from './provider-policy.ts'

type Case = {
  rule: string
  /** The coding CLIs that the user is signed in to. */
  plans?: string[]
  /** The models of their own endpoints. */
  own?: string[]
  /** Those for which they have keys of OpenAI and others. */
  withKey?: string[]
  /**
   * What the agent is set to before the policy runs; `way` is what must come out.
   */
  chosen: [adapterType: string, model: string]
  /**
   * Left out, it counts as false, and the policy may then swap the model as well as the adapter.
   */
  isNamed?: boolean
  way: [adapterType: string, model: string]
}

/**
 * The policy's key check looks at the type alone, so a model here only decides which kind of key
 * the user seems to have.
 */
const typeOfKey = (model: string) => ({ type: model.startsWith('gemini') ? 'google-key' : 'openai-key' })
const SONNET = 'claude-sonnet-4-6'
/**
 * With only the gemini plan, an unnamed Sonnet is in no provider and on no plan, so the first
 * plan's usual model, gemini-2.5-flash, replaces it. With only codex and a named Sonnet both
 * replacements are barred, and it stays on claude_local.
 */
const cases: Case[] = [
  {
    rule: 'the coding CLI goes before the key',
    ...{ plans: ['claude'], own: [SONNET], chosen: ['openai_inprocess', SONNET], way: ['claude_local', SONNET] },
  },
  {
    rule: 'with a key alone it is used, also for a model that is in no list',
    ...{ own: ['claude-old'], chosen: ['claude_local', 'claude-old'], way: ['openai_inprocess', 'claude-old'] },
  },
  {
    rule: "a model that only the user's endpoint has runs there, also for an agent of a coding CLI",
    ...{ plans: ['claude'], own: ['mistral-large'], chosen: ['claude_local', 'mistral-large'], isNamed: true },
    way: ['openai_inprocess', 'mistral-large'],
  },
  {
    rule: 'a new agent works on the only plan',
    ...{ plans: ['gemini'], chosen: ['openai_inprocess', SONNET], way: ['gemini_local', 'gemini-2.5-flash'] },
  },
  {
    rule: 'a new agent works with the key for OpenAI where that for Claude is of no use without its coding CLI',
    ...{ withKey: [SONNET, 'gpt-5.5'], chosen: ['openai_inprocess', SONNET], way: ['openai_inprocess', 'gpt-5.5'] },
  },
  {
    rule: "Gemini answers with the user's key for Google where nobody is signed in to its coding CLI",
    ...{ withKey: ['gemini-2.5-pro'], chosen: ['openai_inprocess', 'gemini-2.5-pro'] },
    way: ['openai_inprocess', 'gemini-2.5-pro'],
  },
  {
    rule: 'a model that was named is not replaced by that of another company',
    ...{ plans: ['codex'], chosen: ['openai_inprocess', SONNET], isNamed: true, way: ['claude_local', SONNET] },
  },
  {
    rule: 'without a key a model runs on the plan that has it',
    ...{ plans: ['codex'], chosen: ['openai_inprocess', 'gpt-5.4'], isNamed: true, way: ['codex_local', 'gpt-5.4'] },
  },
  {
    rule: 'a short name is known to Claude Code',
    ...{ plans: ['claude'], chosen: ['openai_inprocess', 'opus'], isNamed: true, way: ['claude_local', 'opus'] },
  },
  {
    rule: 'no coding CLI gets the model of another company',
    ...{ plans: ['claude', 'gemini'], chosen: ['claude_local', 'gemini-2.5-pro'], isNamed: true },
    way: ['gemini_local', 'gemini-2.5-pro'],
  },
]

for (const { rule, plans = [], own = [], withKey = [], chosen, isNamed = false, way } of cases) {
  test(rule, () => {
    const [adapterType, model] = chosen
    const config = { name: 'Ann', adapterType, model } as AgentConfig
    const isOwn = (id: string) => own.includes(id)
    const hasModel = (id: string) => isOwn(id) || withKey.includes(id)
    // Own endpoints get no type, so they never pass for an OpenAI or Google key. With neither own
    // models nor keys the list is empty, and the policy then takes no model to be missing.
    const listProviders = () => [...own.map(() => ({})), ...withKey.map(typeOfKey)] as never
    const services = {
      providerManager: { hasModel, isCustomApiModel: isOwn, listProviders },
      signIns: { mayRun: (cli: string) => plans.includes(cli) },
      log() {},
    }
    chooseWay(config, isNamed, services)
    assert.deepEqual([config.adapterType, config.model], way)
    applyAgentProviderPolicy(config, services)
    // A second pass must change nothing, or an agent would move to another model by being loaded
    // again.
    assert.deepEqual([config.adapterType, config.model], way, 'at the next start')
  })
}
