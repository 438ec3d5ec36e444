import type { Root } from 'hast'
import { Markdown, type MarkdownElements } from '../../kit/index.ts'
import { markAnswer } from './answer-markup.ts'
import { Mention } from './mention.tsx'

/** What an agent wrote to a person, in which agents and channels stand out. */
export function MentioningText({ text, look }: { text: string; look?: 'plain' | 'quiet' }) {
  return <Markdown text={text} look={look} elements={ELEMENTS} refine={markMentions} extras={false} />
}

const ELEMENTS: MarkdownElements = { mark: ({ children }) => <Mention>{children}</Mention> }
const markMentions = (tree: Root) => markAnswer(tree, 0)
