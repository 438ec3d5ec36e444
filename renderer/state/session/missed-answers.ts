import { type PublicTextRules, sanitizePublicAssistantText } from '../../../window-bridge/public-text.ts'
import type { TabMessage } from '../session-tab.ts'
import { finished } from './run-state.ts'
import { publicResult } from './tool-cards.ts'

/**
 * While a page is loaded anew, nobody notes what a run says. The engine has it: `told` is its conversation, whose last
 * answer is brought into the tab's messages as far as it is missing there. What does not fit together stays as it is.
 */
export function withMissedAnswers(messages: TabMessage[], told: TabMessage[], rules: PublicTextRules): TabMessage[] {
  const promptAt = messages.findLastIndex(isFromUser)
  const toldPromptAt = told.findLastIndex(isFromUser)
  const prompt = messages[promptAt]
  const noted = messages.slice(promptAt + 1)
  const answers = told.slice(toldPromptAt + 1)
  const fits = noted.every((message, at) => !answers[at] || isSameKind(message, answers[at]))
  if (!fits || !prompt || !told[toldPromptAt]?.content.includes(prompt.content)) return messages

  const whole = answers.map((answer) => ({ ...answer, content: publicContent(answer, rules) }))
  const completed = noted.map((message, at) => {
    const { content = '' } = whole[at] ?? {}
    if (content.length <= message.content.length) return message
    return message.role === 'tool' ? finished({ ...message, content }) : { ...message, content }
  })
  return [...messages.slice(0, promptAt + 1), ...completed, ...whole.slice(noted.length)]
}

const isFromUser = ({ role }: TabMessage) => role === 'user'

const isSameKind = (one: TabMessage, other: TabMessage) => one.role === other.role && one.toolName === other.toolName

function publicContent({ role, content }: TabMessage, rules: PublicTextRules): string {
  return role === 'tool' ? publicResult(content, rules) : sanitizePublicAssistantText(content, rules)
}
