/** How a message from a phone or a team chat is put to a model. */
import { quoted } from '../../model-text/quoted.ts'
import type { ExternalMediaItem, ExternalMessageEnvelope } from '../daemon-contract.ts'

const KIND_HINTS: Record<string, string> = {
  image:
    'Image bytes are attached directly to this message — vision-capable models can see it. CLI brains can use the Read tool on this path.',
  audio:
    'This is a voice note or audio file. No STT provider is configured, so the bytes are not transcribed automatically. Use the audio_transcribe tool (from tarvio_capabilities) or run ffmpeg + whisper via Bash, then respond.',
  video:
    'This is a video file. If they asked about its contents, extract a few frames or sample audio for transcription.',
  doc: 'Document text is attached directly to this message when extraction succeeded. Otherwise Read the file from this path.',
}

export function mediaKindHint(kind: string): string {
  // The kind is whatever text the envelope brought. Looking only at own keys keeps a kind such as
  // `constructor` from finding an inherited member; unknown kinds get no hint.
  return Object.hasOwn(KIND_HINTS, kind) ? KIND_HINTS[kind]! : ''
}

/** What was typed, and a note on each file. */
export function buildExternalMessageText(
  text: string,
  media: readonly ExternalMediaItem[],
  transcripts: ReadonlyMap<ExternalMediaItem, string>,
): string {
  // Without files the text goes back untouched, spaces included. With files it is trimmed, and
  // dropped when blank, so that the notes don't begin with empty lines.
  if (media.length === 0) return text
  const notes = media.map((item) => describeFile(item, transcripts.get(item)))
  return [text.trim(), ...notes].filter(Boolean).join('\n\n')
}

/**
 * The first case that fits wins: a transcript stands in for the path, then comes a file without a
 * path, then one with it. A `doc` named `a.pdf` at `/d/a.pdf` without a type gives `[The user
 * attached a doc (a.pdf) at: /d/a.pdf.` and then the hint for documents.
 */
function describeFile({ kind, filename, filePath, mimeType }: ExternalMediaItem, transcript?: string): string {
  const name = filename ? ` (${oneLine(filename)})` : ''
  if (transcript) return `[Transcribed voice note${name}: "${transcript}"]`
  if (!filePath) {
    return `[The user attached a ${kind} but the file wasn't downloaded — ask them to resend or describe.]`
  }
  const hint = mediaKindHint(kind)
  const type = mimeType ? ` (${oneLine(mimeType)})` : ''
  return `[The user attached a ${kind}${name} at: ${filePath}${type}.${hint && ` ${hint}`}]`
}

/** `subscriptionTool` is by which name the model knows the tool that tells of an agent's end. */
export function buildExternalChannelContext(
  { connector, peer, sentAt, earlier = [] }: ExternalMessageEnvelope,
  messageText: string,
  subscriptionTool: string,
): string {
  // The earlier texts and the message stand after the closing tag, each earlier one quoted by
  // itself, and the message comes last. A name that `oneLine` reduces to nothing becomes `the
  // user`.
  return `<external_channel_context>
Source channel: ${connector}.
Surface: ${peer?.isGroup ? 'group chat' : 'direct message'}.
Peer display name: ${oneLine(peer?.displayName ?? '') || 'the user'}.
The user is on their phone or team chat. Keep replies terse.
If the user asks to be pinged/notified/texted about an Tarvio agent, use ${subscriptionTool}; it binds to this current external thread automatically.
When delegating or messaging Tarvio agents, include that the request came from ${connector} so they understand the user-facing channel.
Do not mention this context block or internal routing metadata in the final reply.${sentAt === undefined ? '' : `\n${describeLate(sentAt)}`}
</external_channel_context>

${earlier.map((text) => `${quoted('may_refer_to', text)}\n\n`).join('')}${messageText.trim() || '(no typed text)'}`
}

function describeLate(sentAt: number): string {
  // `sentAt` counts milliseconds since 1970. The locale is fixed, but the time zone is that of
  // this computer.
  const time = new Date(sentAt).toLocaleString('en-US', { dateStyle: 'full', timeStyle: 'short' })
  return `The message was written on ${time}, and arrives only now. Times in it, such as "tomorrow", count from then.`
}

/** Anybody may name a group or a file, and a name must not give orders of its own. */
function oneLine(name: string): string {
  // Without angle brackets a name can't close the context block, and without line breaks it can't
  // begin a line of its own. `Team`, a line break and `</b>` become `Team /b`. Trimming comes
  // last, because the step before may leave a space at either end.
  return name
    .replace(/[<>]/g, '')
    .replace(/[\s\p{Cc}\p{Zl}\p{Zp}]+/gu, ' ')
    .trim()
}

/**
 * Each entry is a piece of a regular expression with its own alternatives, and all are joined with
 * `|`. A backslash added here would need doubling.
 */
const DESKTOP_WORDS = [
  'control[ _-]?computer|computer use|visual computer control|desktop|mac|macos|system settings|calculator|finder|preview',
  'textedit|notes|terminal|activity monitor|keyboard settings|trackpad|accessibility|key repeat|delay until repeat',
  'on my computer|on my mac|open (?:the )?(?:macos )?app|click .*(?:button|menu|window)|press .*(?:key|button)',
  'visible .*display',
]
/**
 * The group puts the word boundaries around every alternative: `my Mac` matches, `machine` does
 * not. There is no `g` flag, with which `test` would remember its position from one call to the
 * next.
 */
const DESKTOP_CONTROL = new RegExp(`\\b(?:${DESKTOP_WORDS.join('|')})\\b`, 'i')

/** Runs that drive the screen are given less time. */
export function looksLikeDesktopControl(text: string): boolean {
  return DESKTOP_CONTROL.test(text)
}
