/** What the Gemini CLI may use when it serves the user, in chat tabs and in answer to messages from outside. */

export const GEMINI_CLI_DEFAULT_MODEL = 'gemini-2.5-flash-lite'

export const GEMINI_CLI_SUPPORTED_MODELS = [
  'gemini-3.1-pro-preview',
  'gemini-3.1-flash-lite-preview',
  'gemini-3-pro-preview',
  'gemini-3-flash-preview',
  'gemini-2.5-pro',
  'gemini-2.5-flash',
  'gemini-2.5-flash-lite',
  'gemini-2.0-flash',
]

/** In the order in which they are tried. */
export const GEMINI_CLI_FALLBACK_MODELS = [
  'gemini-2.5-flash-lite',
  'gemini-2.5-flash',
  'gemini-3.1-flash-lite-preview',
  'gemini-3-flash-preview',
  'gemini-2.5-pro',
  'gemini-3.1-pro-preview',
  'gemini-3-pro-preview',
]

export const GEMINI_CLI_ALLOWED_TOOLS = [
  'tarvio_gmail_search',
  'tarvio_gmail_send',
  'tarvio_calendar_list_events',
  'tarvio_calendar_create_event',
  'tarvio_drive_list_files',
  'tarvio_classroom_list_courses',
  'tarvio_classroom_list_coursework',
  'tarvio_connector_request',
  'tarvio_spawn_agent',
  'tarvio_list_agents',
  'tarvio_stop_agent',
  'tarvio_delete_agent',
  'tarvio_update_agent',
  'tarvio_find_teammate',
  'tarvio_message_teammate',
  'tarvio_publish_delivery',
  'tarvio_review_delivery',
  'eb_navigate',
  'eb_get_state',
  'eb_click',
  'eb_type',
  'eb_press',
  'eb_scroll',
  'eb_screenshot',
  'eb_back',
  'eb_forward',
  'eb_list_tabs',
  'eb_new_tab',
  'browser_open',
  'browser_navigate',
  'browser_click',
  'browser_type',
  'browser_read',
  'browser_scroll',
  'browser_screenshot',
  'browser_tabs',
  'cua_screenshot',
  'cua_list_displays',
  'cua_click',
  'cua_type',
  'cua_key_press',
  'cua_scroll',
  'cua_drag',
  'cua_open_app',
  'cua_list_windows',
]

/** Who writes from outside reviews no deliveries. */
export const GEMINI_DAEMON_ALLOWED_TOOLS = GEMINI_CLI_ALLOWED_TOOLS.filter(
  (tool) => tool !== 'tarvio_publish_delivery' && tool !== 'tarvio_review_delivery',
)
