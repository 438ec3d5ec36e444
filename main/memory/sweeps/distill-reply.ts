/*
 * Looks in a model's reply for an object of the asked shape, or else for one within a list, and
 * cuts its title and summary to size.
 */
import { isText, recordOf } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { parseJsonReply, parseListReply } from '../../model-text/json-reply.ts'

const MAX_WORDS = 200
const MAX_SUMMARY_LENGTH = 4_000
const MAX_TITLE_LENGTH = 200

export type DistilledNote = { title: string; summary: string }

/**
 * The links are dropped later, yet a reply without that array counts as no answer.
 */
const isAnswer = recordOf({ title: isText, summary: isText, wikilinks: Array.isArray })

/** Null when the model found nothing worth keeping, or did not answer as it was asked to. */
export function parseDistillReply(text: string): DistilledNote | null {
  const answer = parseJsonReply(text, isAnswer) ?? parseListReply(text)?.find(isAnswer)
  if (!answer) return null
  const title = cutText(answer.title.replace(/\s+/g, ' ').trim(), MAX_TITLE_LENGTH)
  const summary = cutText(capWords(answer.summary.trim()), MAX_SUMMARY_LENGTH)
  return title && summary ? { title, summary } : null
}

/**
 * Up to 200 words keep their line breaks; a longer text is rejoined with single spaces.
 */
function capWords(text: string): string {
  const words = text.split(/\s+/)
  return words.length > MAX_WORDS ? words.slice(0, MAX_WORDS).join(' ') : text
}
