/**
 * A prompt as the pages send it to a coding CLI: facts about the user and the instructions of the tab's mode stand in front of
 * what is asked.
 */
export type SentPrompt = {
  /** One a line; empty when nothing is known. */
  userFacts: string
  modeInstructions: string
  text: string
}

const USER_FACTS = /^Context about this user from previous conversations[^\n]*\n((?:- [^\n]*\n)+)\n+/
const MODE = /^<tarvio_mode_instructions>\n([\s\S]*?)\n<\/tarvio_mode_instructions>\n*/

export function readSentPrompt(sent: string): SentPrompt {
  const [factsBlock = '', userFacts = ''] = sent.match(USER_FACTS) ?? []
  const rest = sent.slice(factsBlock.length)
  const [modeBlock = '', modeInstructions = ''] = rest.match(MODE) ?? []
  return {
    userFacts: userFacts.trim(),
    modeInstructions: modeInstructions.trim(),
    text: rest.slice(modeBlock.length),
  }
}
