/*
 * Hands the calls on three channels to the one manager given, and returns its answers as they are,
 * without checks.
 */
import type { AnswerRequest } from '../../app/page-calls.ts'
import type { SkillManager } from './skill-manager.ts'

export function answerSkillRequests(answer: AnswerRequest, skillManager: SkillManager): void {
  answer('skills:list', () => skillManager.getAll())
  answer('skills:invoke', (name, args) => skillManager.invoke(name, args))
  answer('skills:propagate', (name) => skillManager.propagate(name))
}
