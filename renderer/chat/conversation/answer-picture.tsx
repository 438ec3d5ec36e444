/*
 * Draws a picture of an answer. If its address names something the tools of the turn made, which
 * comes through the context, that is shown as generated media; otherwise it becomes an image card.
 */
import { createContext, use } from 'react'
import { ImageCard } from '../../kit/index.ts'
import type { ToolMedia } from '../../state/session-tab.ts'
import { GeneratedMediaGrid } from '../tools/index.ts'
import { findNamedMedia } from './named-media.ts'

/** What the tools of the turn have made. */
export const TurnMedia = createContext<readonly ToolMedia[]>([])

export function AnswerPicture({ src = '', alt }: { src: string | undefined; alt: string | undefined }) {
  const made = findNamedMedia(use(TurnMedia), src)
  return made ? <GeneratedMediaGrid attachments={[made]} /> : <ImageCard src={src} alt={alt} />
}
