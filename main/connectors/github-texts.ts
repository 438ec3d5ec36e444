/** GitHub has the files of a repository in base64, which no model reads or writes without mistakes. */
import { isUtf8 } from 'node:buffer'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseToolArguments } from '../model-text/tool-arguments.ts'
import { readEncodedFile } from './google/readable-mails.ts'

const FILE = /^https:\/\/api\.github\.com\/repos\/[^/]+\/[^/]+\/contents\//
const LONGEST_WORD = 40
const PAGE_SIZE = 30
/** Also where more was asked for. */
const MAX_PAGE_SIZE = 100

export function isGithubAddress(url: string): boolean {
  return URL.parse(url)?.hostname === 'api.github.com'
}

/** A part of an answer. People and repositories stand there as their names where nothing else is told of them. */
export function toPlainGithub(name: string, value: unknown): unknown {
  if (!isRecord(value)) return value
  if (value.encoding === 'base64' && isText(value.content)) {
    return { ...value, encoding: 'none; write files as plain text, too', content: readEncodedFile(value.content) }
  }
  if (name === 'repo' && value.full_name) return value.full_name
  if (name === 'reactions') return value.total_count
  const { url, ...others } = value
  const { login, id, type, html_url, ...more } = others
  if (name && login && Object.keys(more).length === 0) return login
  return id || others.sha || html_url ? others : value
}

/** Only a header tells that a list goes on: the user would be told of 30 issues, and have a hundred. */
export function withNextPage(url: string, answer: unknown): unknown {
  const { searchParams } = new URL(url)
  const pageSize = Math.min(MAX_PAGE_SIZE, Number(searchParams.get('per_page') ?? PAGE_SIZE))
  if (!Array.isArray(answer) || answer.length !== pageSize) return answer
  const next = Number(searchParams.get('page') ?? 1) + 1
  return { message: `There may be more. Ask for them with page=${next}.`, list: answer }
}

/** The body of a request, a file in it as GitHub wants it. One that is encoded stays. */
export function withEncodedFile(url: string, body: string): string {
  const request = FILE.test(url) && parseToolArguments(body)
  if (!request || !isText(request.content) || isBase64(request.content)) return body
  return JSON.stringify({ ...request, content: Buffer.from(request.content).toString('base64') })
}

/** Also where a model has miscounted: GitHub refuses that, and no word is as long. A word such as "test" is none: it means no text. */
function isBase64(text: string): boolean {
  const characters = text.replace(/[\r\n]/g, '')
  if (!/^[A-Za-z0-9+/]*={0,2}$/.test(characters)) return false
  return characters.length > LONGEST_WORD || (characters.length % 4 === 0 && isUtf8(Buffer.from(characters, 'base64')))
}
