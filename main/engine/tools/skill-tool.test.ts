import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSkillTool } from './skill-tool.ts'

test('a skill answers its instructions, and an unknown one a sentence', async () => {
  const invokeSkill = (name: string, args?: string) => (name === 'blog' ? `Write a blog ${args}` : null)
  const { invoke_skill } = createSkillTool({ invokeSkill, log: () => {} })
  const instructions = 'Write a blog on tea'
  assert.deepEqual(await invoke_skill({ name: ' blog ', args: 'on tea' }), { skill: 'blog', instructions })
  assert.match(String((await invoke_skill({ name: 'x' })).error), /^Skill "x" not found/)
  assert.deepEqual(await invoke_skill({}), { error: 'Missing skill name.' })
})
