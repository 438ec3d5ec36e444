import assert from 'node:assert/strict'
import { test } from 'node:test'
import { splitPlanFromAnswer } from './plan-and-answer.ts'

const texts = [
  { plan: 'Hmm, I think so', answer: '' },
  { plan: '', answer: "The file has 3 lines. I'll add one." },
  { plan: "First, I’ll read v1.2 of it. Let me see... Ok, I've found it!", answer: '"Milk" is on the list.' },
  { plan: '', answer: 'It works. Illness is no plan.' },
  { plan: 'Let me see.', answer: "I've found two:\n1. Oats for 2 euros. Cheap.\n2. Rye for 3 euros. Dear." },
]
for (const { plan, answer } of texts) {
  test(`'${plan}' is the plan, and '${answer}' the answer`, () => {
    assert.deepEqual(splitPlanFromAnswer(`${plan} ${answer}`), { plan, answer })
  })
}

test('a long row of dots takes no longer than other text', () => {
  const dots = `Let me see ${'.'.repeat(200_000)}x`
  assert.deepEqual(splitPlanFromAnswer(dots), { plan: dots, answer: '' })
})
