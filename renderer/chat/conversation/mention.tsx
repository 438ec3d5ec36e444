import { Fragment, type ReactNode } from 'react'
import { splitMentions } from './mentions.ts'
import './mention.css'

export const Mention = ({ children }: { children?: ReactNode }) => <mark className="mention">{children}</mark>

/** A plain text in which agents and channels stand out. */
export function TextWithMentions({ text: whole }: { text: string }) {
  return splitMentions(whole).map(({ text, isMention }, index) => {
    const Part = isMention ? Mention : Fragment
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text have no other identity.
    return <Part key={index}>{text}</Part>
  })
}
