/*
 * Tells a model how to call the web APIs of connected services through two tools, one that takes a
 * connector ID and one that takes an app slug. Both need only the service and the address; method
 * and body may be left out, and the body is a string of JSON, not an object. `satisfies` checks
 * the shape while the exact keys stay in the type.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * The keys are the same as those that `createConnectorTools` returns, so renaming a tool concerns
 * both places.
 */
export const CONNECTOR_TOOL_DEFINITIONS = {
  connector_api: {
    description: 'Make an authenticated API call to a connected service (Gmail, Calendar, Drive, etc.).',
    parameters: {
      connector: { type: 'string', description: 'Connector ID (e.g. gmail, calendar, drive)' },
      url: { type: 'string', description: 'API endpoint URL' },
      method: { type: 'string', enum: ['GET', 'POST', 'PUT', 'DELETE', 'PATCH'] },
      body: { type: 'string', description: 'JSON request body' },
    },
    required: ['connector', 'url'],
  },
  pipedream_api: {
    description:
      'Make an authenticated API call to a service the user connected via the Pipedream marketplace (Gmail, Slack, Notion, GitHub, Stripe, etc.). Pipedream handles auth automatically — you just need the app slug and the API URL.',
    parameters: {
      app: { type: 'string', description: 'App slug (e.g. "gmail", "slack", "notion", "github", "stripe")' },
      url: {
        type: 'string',
        description: 'Full API endpoint URL (e.g. https://gmail.googleapis.com/gmail/v1/users/me/messages)',
      },
      method: { type: 'string', enum: ['GET', 'POST', 'PUT', 'DELETE', 'PATCH'] },
      body: { type: 'string', description: 'JSON request body string' },
    },
    required: ['app', 'url'],
  },
} satisfies AgentToolDefinitions
