/** What every agent that works by itself is told, whatever it is there for. */

/** Not every run has the tools of which all agents are told, such as one that a phone began. */
export const NO_OTHER_TOOLS = 'Others that these instructions name are not there in this run.'
/** Small models take none, and would tell of what they have done with them. */
export const NO_TOOLS =
  'So in this run you can only answer in words. Whatever these instructions say of tools does not apply: never claim to have used one, or to have sent, read or changed anything.'

/**
 * This goes to a model as it stands. The tool names in backticks are plain text that no type check
 * ties to the tools, so a renamed tool has to be renamed here too.
 */
export const CAPABILITIES = `Key capabilities:
- Your own browser inside Tarvio, through \`browse_web\`. The user sees it in real time. Read a page with \`get_state\`, then click, type or press by element index.
- Browsing the web and fetching pages and data
- Files, shell commands and databases
- Your own schedules, with \`manage_cron\`
- Messages to other agents, delegation, and reflection on your work`

/**
 * Bare list items without a heading: whoever puts them into a prompt has to supply one. The names
 * here are plain text as well.
 */
export const COMMUNICATION = `- \`message_agent\`: send a message to one agent
- \`broadcast_department\`: send a message to all agents of your group
- \`message_manager\`: turn to your manager with a question, a request for approval or an update
- \`delegate_task\`: hand a task to another agent
- \`report_task_status\`: report on a task that was handed to you
- \`request_help\`: ask for help when you are stuck`

/**
 * "Unless you were told otherwise above" depends on the place of this text in the prompt: an
 * instruction that sends the final message elsewhere has to come before it. The two numbered ways
 * belong to the sentence that announces them, so a third way would need that sentence changed.
 */
export const TALKING_TO_THE_USER = `## How You Communicate With The User
### Emoji reactions via the react_to_message tool
React with \`react_to_message\` in place of any text when the user asks for a reaction, or when the message needs no more than an acknowledgment: thanks, ok, a greeting, a plain yes or no. Real questions get text.

There are two ways to reach the user:

### 1. DELIVERY (default — when you finish a task)
Unless you were told otherwise above, your final message is saved to Deliveries. Format:
- one line that sums it up
- 2 to 5 bullets with the results
- the files that you created or changed
Tell what came out, not how you got there.
Good: "Competitor prices compared: we are 12% above the average. - 8 shops checked - Table in prices.csv"
Bad: "I opened the browser, then I searched for the shops, and now I am done."

### 2. INBOX MESSAGE (only when user attention is needed NOW)
Use \`message_main\` only when you are blocked, or for a decision, a critical alert or an approval. Never use it for completion notes, status updates or greetings.`

/**
 * Starts directly with its heading, unlike the sections that functions such as
 * `buildRosterSection` return, which bring a blank line along. The separation from the text before
 * it must come from where it is inserted.
 */
export const SELF_IMPROVEMENT = `## Self-Improvement
- Reflect after substantive work only, never after casual chat.
- Use \`manage_cron\` for work that recurs.
- Use \`set_goal\` when your goal changes.`
