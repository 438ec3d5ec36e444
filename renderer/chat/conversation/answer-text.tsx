/*
 * Draws the text of an answer as Markdown with parts of its own. `markAnswer` first puts `mark`
 * and `cite` elements into the tree, and the element map then draws those, links and pictures with
 * the components of the conversation. Code in the widget language becomes a widget, whose prompts
 * are sent as messages through the session store.
 */
import { useMemo } from 'react'
import { Markdown, type MarkdownElements } from '../../kit/index.ts'
import { useSessionStore } from '../../stores.ts'
import { AnswerLink } from './answer-link.tsx'
import { markAnswer } from './answer-markup.ts'
import { AnswerPicture } from './answer-picture.tsx'
import type { CitationSource } from './citation-sources.ts'
import { Mention } from './mention.tsx'
import { SiteButton } from './site-button.tsx'
import { WIDGET_LANGUAGE } from './turn-layout.ts'
import { WidgetShell } from './widget-shell.tsx'

type AnswerTextProps = { text: string; citations: readonly CitationSource[] }

/** Answers have what other texts lack: sources, mentions, links with the icons of their sites, and widgets. */
export function AnswerText({ text, citations }: AnswerTextProps) {
  const { length } = citations
  // biome-ignore lint/correctness/useExhaustiveDependencies: new sources are more sources.
  const marks = useMemo(() => {
    // Kept while the number of sources stays the same. A new function would be a new component
    // type to React, which would then mount the citations afresh.
    const cite: MarkdownElements['cite'] = ({ children }) => {
      const number = String(children).slice(1, -1)
      // The children are "[2]", say; without the brackets that is 2, and the source is at index 1.
      const source = citations[Number(number) - 1]
      if (!source) return children
      return (
        <SiteButton place="citation" title={source.title} url={source.url}>
          {number}
        </SiteButton>
      )
    }
    return {
      elements: { ...ELEMENTS, cite },
      refine: (tree: Parameters<typeof markAnswer>[0]) => markAnswer(tree, length),
    }
  }, [length])
  return <Markdown text={text} drawCode={drawWidget} {...marks} />
}

/**
 * Defined outside the component, so these functions stay the same from one drawing to the next.
 */
const ELEMENTS: MarkdownElements = {
  mark: ({ children }) => <Mention>{children}</Mention>,
  a: ({ node, href = '', children }) => (
    <AnswerLink address={href} text={textOf(node)}>
      {children}
    </AnswerLink>
  ),
  img: ({ src, alt }) => <AnswerPicture src={typeof src === 'string' ? src : undefined} alt={alt} />,
}

type Node = { type: string; value?: string; children?: Node[] }

function textOf(node: Node | undefined): string {
  // Joins the text of all nodes below, so a label that is partly bold still gives its plain words;
  // a missing node gives an empty string.
  return node?.value ?? node?.children?.map(textOf).join('') ?? ''
}

export function drawWidget({ language, code }: { language: string | undefined; code: string }) {
  if (language !== WIDGET_LANGUAGE) return undefined
  // Drops one line break at the end, and no more than one.
  return <WidgetShell code={code.replace(/\n$/, '')} onPrompt={sendPrompt} />
}

const sendPrompt = (text: string) => void useSessionStore.getState().sendMessage(text)
