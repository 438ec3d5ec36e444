/*
 * Tells an agent which outside services it can reach and how to call them. The connector ids
 * decide the text: with none, the agent is told to send the user to the Connectors page, otherwise
 * it gets their display names and worked example calls. The section says that it overrides older
 * playbook notes, because those may call a service unconnected that has since been connected.
 */
import { connectorDisplayName } from '../../../../../window-bridge/connector-names.ts'
import { describeClickupTimes } from '../../../../connectors/index.ts'

export function buildConnectorAccessPrompt(connectorIds: string[]): string {
  if (connectorIds.length === 0) {
    return 'No connectors are currently authenticated. If the user asks for a service (Gmail, Slack, Notion, GitHub, etc.) that needs one and is not among your tools, tell them to connect it from the global Connectors page first.'
  }
  return `You have access to every connector the user has authenticated globally — currently: ${connectorIds.map(connectorDisplayName).join(', ')}.

Use the connector that fits the task. For a service that is neither in this list nor among your tools, send the user to the global Connectors page. Never pretend that a listed service is unavailable.`
}

export function buildConnectedServicesSection(connectorIds: string[]): string {
  const access = buildConnectorAccessPrompt(connectorIds)
  // The examples are added only when something is connected, so an empty list doesn't come with
  // calls that can't work. The ids also go to describeClickupTimes, whose text closes the section.
  return `## Connected Services (LIVE — supersedes any past playbook entries)\n${access}${connectorIds.length > 0 ? HOW_TO_CALL : ''}${describeClickupTimes(connectorIds)}`
}

/**
 * Begins with a blank line because it is appended directly to the access text. The doubled
 * backslashes leave a literal \n in the prompt, as a JSON body needs it.
 */
const HOW_TO_CALL = `

This list is live. It overrides any note in your playbook, such as that a service is not connected.

Call these services with the \`pipedream_api\` tool. It signs in for you, so you need no tokens. For example:
- Gmail, the latest messages: app "gmail", GET https://gmail.googleapis.com/gmail/v1/users/me/messages?maxResults=10
- Gmail, answer one: app "gmail", POST https://gmail.googleapis.com/gmail/v1/users/me/messages/send, body {"threadId": "...", "raw": "To: ...\\nSubject: Re: ...\\nIn-Reply-To: <its Message-ID>\\n\\nYour text"}. Write the mail as plain text: it is encoded for you.
- Calendar, the events of some days with those that repeat: app "calendar", GET https://www.googleapis.com/calendar/v3/calendars/primary/events?singleEvents=true&orderBy=startTime&timeMin=...&timeMax=...
- Drive, find files, also in shared drives: app "drive", GET https://www.googleapis.com/drive/v3/files?supportsAllDrives=true&includeItemsFromAllDrives=true&q=trashed=false and name contains '...'
- Slack, post a message: app "slack", POST https://slack.com/api/chat.postMessage
- GitHub, the user's repositories: app "github", GET https://api.github.com/user/repos

Never claim that a service in this list is unconnected or lacks a token.`
