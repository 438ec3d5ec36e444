/** Writes a mail as mail servers read it. Its headers hold ASCII only; anything else stands there in encoded words. */

/** An encoded word may have 75 characters, of which the frame takes 12. */
const MAX_ENCODED_BYTES = 45

export type Mail = {
  to: string
  cc: string
  bcc: string
  subject: string
  /** The ids of the mails before it in its thread. It answers the last one. */
  references: string[]
  body: string
}

export function writeMailText({ to, cc, bcc, subject, references, body }: Mail): string {
  return [
    `To: ${encodeAddresses(to)}`,
    ...(cc ? [`Cc: ${encodeAddresses(cc)}`] : []),
    ...(bcc ? [`Bcc: ${encodeAddresses(bcc)}`] : []),
    `Subject: ${encodeText(onOneLine(subject))}`,
    ...(references.length > 0 ? [`In-Reply-To: ${references.at(-1)}`, `References: ${references.join('\r\n ')}`] : []),
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset="UTF-8"',
    '',
    body,
  ].join('\r\n')
}

/** Of a mail that a model has written whole, its headers before an empty line. */
export function completeMailText(text: string): string {
  const lines = text.trimStart().split(/\r?\n/)
  const end = lines.indexOf('')
  const head = lines.slice(0, end < 0 ? lines.length : end).join('\n')
  const unfolded = head.replace(/\n[ \t]+/g, ' ') // a long header may go on in the next line
  const headers = unfolded.split('\n').map(encodeHeader)
  const names = headers.map((header) => header.split(':')[0]!.toLowerCase())
  const plain = ['MIME-Version: 1.0', 'Content-Type: text/plain; charset="UTF-8"']
  const body = end < 0 ? [] : lines.slice(end + 1)
  return [...headers, ...(names.includes('content-type') ? [] : plain), '', ...body].join('\r\n')
}

function encodeHeader(line: string): string {
  if (/^content-type:\s*text\/(?!.*charset)/i.test(line)) return `${line}; charset="UTF-8"`
  const [, name, value] = /^(to|cc|bcc|from|reply-to|subject):(.*)$/i.exec(line) ?? []
  if (name === undefined || value === undefined) return line
  const encode = name.toLowerCase() === 'subject' ? encodeText : encodeAddresses
  return `${name}: ${encode(value.trim())}`
}

/** A line break would begin another header, such as a hidden recipient. */
function onOneLine(text: string): string {
  return text.replace(/[\r\n\0]+/g, ' ')
}

/**
 * Only the names may be encoded, never the addresses. A comma before any address stands in a name, as in "Doe, Ann <a@b.com>". Some
 * mail programs write lists with semicolons.
 */
function encodeAddresses(list: string): string {
  const mailboxes = ['']
  for (const [piece] of onOneLine(list).matchAll(/"[^"]*"|[^",;]+|[",;]/g)) {
    if (/^[,;]/.test(piece) && mailboxes.at(-1)!.includes('@')) mailboxes.push('')
    else mailboxes[mailboxes.length - 1] += piece
  }
  return mailboxes
    .map((mailbox) => encodeName(mailbox.trim()))
    .filter(Boolean)
    .join(', ')
}

function encodeName(mailbox: string): string {
  const end = mailbox.lastIndexOf('<')
  const name = mailbox.slice(0, Math.max(0, end)).trim()
  if (isAscii(name) && !/^[^"]*,/.test(name)) return mailbox
  const plain = name.replaceAll('"', '')
  return `${isAscii(plain) ? `"${plain}"` : encodeText(plain)} ${mailbox.slice(end)}`
}

function encodeText(text: string): string {
  if (isAscii(text)) return text
  const words = ['']
  for (const character of text) {
    const longer = words.at(-1) + character
    if (Buffer.byteLength(longer) > MAX_ENCODED_BYTES) words.push(character)
    else words[words.length - 1] = longer
  }
  return words.map((word) => `=?UTF-8?B?${Buffer.from(word).toString('base64')}?=`).join('\r\n ')
}

function isAscii(text: string): boolean {
  return /^[\x20-\x7e\t]*$/.test(text)
}
