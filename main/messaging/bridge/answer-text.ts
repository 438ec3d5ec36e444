const DONE = '✓ Done. (Tools executed without text reply.)'

/** Code is matched first, since it may quote the tags. A thought that breaks off takes the rest with it. */
const CODE_OR_HIDDEN = /(```[\s\S]*?(?:```|$)|`[^`\n]+`)|<(think|thinking|suggestions?)>[\s\S]*?(?:<\/\2>|$)/gi

/** Models write their thoughts and suggestions between tags for the chat's page, which hides them. A phone would show them. */
export function answerTextOf(text: string): string {
  return text.replace(CODE_OR_HIDDEN, (_, code?: string) => code ?? '').trim() || DONE
}
