import type { Element, ElementContent, Root, RootContent } from 'hast'
import { memo, type ReactNode, useCallback, useMemo } from 'react'
import ReactMarkdown, { defaultUrlTransform, type Options, type UrlTransform } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import { OnFailure } from '../on-failure.tsx'
import { CodeBlock } from './code-block.tsx'
import type { MarkdownElements, MarkdownProps } from './markdown.tsx'
import { type Code, codeOfBlock, markdownBlocks } from './markdown-blocks.ts'
import { BASIC_ELEMENTS, Formula } from './markdown-elements.tsx'
import { drawPlainTags } from './plain-tags.ts'

type DrawCode = (code: Code) => ReactNode

export default function MarkdownText(props: Omit<MarkdownProps, 'look'>) {
  const { text, elements, drawCode: drawOwnCode, refine, extras = true } = props
  const drawCode = useCallback(
    (code: Code) => drawOwnCode?.(code) ?? <CodeBlock {...code} isColoured={extras} />,
    [drawOwnCode, extras],
  )
  const rendering = useMemo((): Options => {
    const pre: MarkdownElements['pre'] = ({ node }) => drawPreformatted(node, drawCode)
    return {
      ...RENDERING,
      remarkPlugins: extras ? [GFM, MATH] : [GFM],
      components: { ...BASIC_ELEMENTS, ...elements, pre },
      rehypePlugins: [() => (tree: Root) => finishBlocks(tree, extras), ...(refine ? [() => refine] : [])],
    }
  }, [elements, drawCode, refine, extras])
  const blocks = useMemo(() => markdownBlocks(text), [text])
  return blocks.map((block, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a text only grows at its end.
    <Block key={index} text={block} rendering={rendering} drawCode={drawCode} />
  ))
}

type BlockProps = { text: string; rendering: Options; drawCode: DrawCode }

/** A line that opens a hundred quotes and lists at once. Reading them takes the square of their number, for seconds. */
const ENDLESS_NESTING = /^(?:[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t]))){100}/m
/** So does the search for the partners of thousands of marks in one line, which a model writes that repeats itself. */
const ENDLESS_MARKS = /^(?:[^\n[\]*_]*[[\]*_]){2000}/m

const Block = memo(({ text, rendering, drawCode }: BlockProps) => {
  const code = codeOfBlock(text)
  if (!code && (ENDLESS_NESTING.test(text) || ENDLESS_MARKS.test(text))) return <p>{text}</p>
  return (
    <OnFailure show={() => <p>{text}</p>}>
      {code ? drawCode(code) : <ReactMarkdown {...rendering}>{text}</ReactMarkdown>}
    </OnFailure>
  )
})

function drawPreformatted(node: Element | undefined, drawCode: DrawCode): ReactNode {
  const code = node?.children[0]
  if (code?.type !== 'element') return null
  const [text] = code.children
  const source = text?.type === 'text' ? text.value : ''
  const language = String(code.properties.className ?? '').replace(/^language-/, '')
  if (language.startsWith('math')) return <Formula source={source} isBlock />
  return drawCode({ language: language || undefined, code: source })
}

const PLACE_ON_DISK = /^(?:file:\/\/|sandbox:)(?=\/)/

/** Pictures may be part of the text itself. Models name files in several ways. */
const transformAddress: UrlTransform = (url, attribute) =>
  attribute === 'src' ? url : defaultUrlTransform(url.replace(PLACE_ON_DISK, ''))

type Plugin = NonNullable<Options['remarkPlugins']>[number]
/** A single tilde stands in "3~5 days", and a single dollar sign is an amount of money. */
const GFM: Plugin = [remarkGfm, { singleTilde: false }]
const MATH: Plugin = [remarkMath, { singleDollarTextMath: false }]

const RENDERING: Options = {
  urlTransform: transformAddress,
}

const DIRECTED = new Set(['ul', 'ol', 'blockquote', 'table'])

/** The marks of a block stand where its language begins, and a formula that is a paragraph by itself stands as one. */
function finishBlocks(parent: Root | RootContent, extras: boolean) {
  if (!('children' in parent)) return
  if (extras) parent.children = drawPlainTags(parent.children as ElementContent[])
  for (const child of parent.children) {
    if (child.type !== 'element') continue
    if (DIRECTED.has(child.tagName)) child.properties.dir = 'auto'
    child.children = child.children.flatMap(withoutNoteLinks)
    const [only, ...others] = child.children
    if (child.tagName === 'p' && others.length === 0 && only?.type === 'element' && isFormula(only)) {
      only.properties.className = FORMULA_BLOCK
    }
    finishBlocks(child, extras)
  }
}

/** A note stands right below the text. The links there and back lead to places in the page, which nothing here opens. */
function withoutNoteLinks(child: ElementContent): ElementContent[] {
  const { id, dataFootnoteRef, dataFootnoteBackref } = child.type === 'element' ? child.properties : {}
  if (child.type === 'element' && dataFootnoteRef) return child.children
  return dataFootnoteBackref !== undefined || id === 'footnote-label' ? [] : [child]
}

const FORMULA_BLOCK = ['language-math', 'math-display']
const isFormula = ({ properties }: Element) => String(properties.className).includes('language-math')
