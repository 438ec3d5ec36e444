import type { ToolDefinition } from './tool-definition.ts'

const SOME_APPS = process.platform === 'darwin' ? '"Safari", "Notes" or "Finder"' : '"Firefox" or "Calculator"'
const REAL_DESKTOP = process.platform === 'darwin' ? 'real macOS desktop' : 'real desktop'

export const DEVICE_TOOLS = {
  see_screen: {
    description: `Captures the user's ${REAL_DESKTOP}, without Tarvio's own window, and shows it to you as an image. Use it for "look at my screen", "what's on my screen", "what do you see" and "describe my desktop". Do not confuse it with \`browser_screenshot\`, which only captures the browser tab inside Tarvio.`,
  },
  read_window: {
    description:
      'Reads a connected or pinned window as structured text of its interface elements. Call it without arguments to list the available windows. Long texts in a window may be cut: `see_screen` shows what stands there.',
    parameters: {
      window_name: { type: 'string', description: 'Name of the app or window, such as "Google Chrome".' },
    },
  },
  web_search: {
    description:
      'Searches the web for current information. Returns text results and related images; show the images with markdown image syntax.',
    parameters: {
      query: { type: 'string', description: 'What to search for.' },
    },
    required: ['query'],
  },
  execute_command: {
    description:
      "Runs a shell command or script on the user's computer: installs, scripts, git, builds, services, system information. Always explain what you're about to run BEFORE executing. When the command could be destructive (rm, delete, format, drop), ask the user to confirm it first.",
    parameters: {
      command: { type: 'string', description: 'The shell command. One with `2>/dev/null` is refused.' },
      working_directory: { type: 'string', description: "Folder to run it in; by default the user's home directory." },
      timeout: { type: 'number', description: 'Seconds after which it is stopped: by default 30, at most 300.' },
    },
    required: ['command'],
  },
  write_file: {
    description: 'Creates or overwrites a file with the given text.',
    parameters: {
      path: { type: 'string', description: 'Absolute path of the file.' },
      content: { type: 'string', description: 'The whole text of the file.' },
    },
    required: ['path', 'content'],
  },
  read_file: {
    description:
      'Reads a text file, such as code, configuration, a log or a document. PDF and Word files are read as extracted text, and pictures are shown to you.',
    parameters: {
      path: { type: 'string', description: 'Absolute path of the file.' },
    },
    required: ['path'],
  },
  list_files: {
    description: 'Lists the files and folders of a directory.',
    parameters: {
      path: { type: 'string', description: 'The directory; by default the home directory.' },
      show_hidden: { type: 'boolean', description: 'Also lists hidden files.' },
    },
  },
  search_files: {
    description: 'Finds files by name below a directory, up to five folders deep.',
    parameters: {
      query: { type: 'string', description: 'The file name or a part of it.' },
      directory: { type: 'string', description: 'Where to search; by default the home directory.' },
    },
    required: ['query'],
  },
  move_file: {
    description: 'Moves or renames a file or folder. Never replaces another one.',
    parameters: {
      from: { type: 'string', description: 'Path of the file or folder.' },
      to: { type: 'string', description: 'Its new path.' },
    },
    required: ['from', 'to'],
  },
  delete_file: {
    description: 'Deletes a file or an empty folder. Use with caution, and always confirm with the user first.',
    parameters: {
      path: { type: 'string', description: 'Path of the file or empty folder.' },
    },
    required: ['path'],
  },
  open_url: {
    description: 'Opens a URL in the default web browser.',
    parameters: {
      url: { type: 'string', description: 'The URL.' },
    },
    required: ['url'],
  },
  scrape_page: {
    description:
      'Fetches a web page and returns its readable text, not raw HTML. For articles, documentation and other web pages.',
    parameters: {
      url: { type: 'string', description: 'The URL of the page.' },
      links: { type: 'boolean', description: 'Also returns where the links lead, such as those to search results.' },
    },
    required: ['url'],
  },
  open_app: {
    description: 'Launches an application of this computer by name.',
    parameters: {
      name: { type: 'string', description: `Name of the application, such as ${SOME_APPS}.` },
    },
    required: ['name'],
  },
  send_notification: {
    description: 'Shows a desktop notification to the user.',
    parameters: {
      title: { type: 'string', description: 'Title of the notification.' },
      message: { type: 'string', description: 'Text of the notification.' },
    },
    required: ['title', 'message'],
  },
  get_system_info: {
    description:
      'Returns the time of day, and the CPU, memory, disk, battery and operating-system version of the computer.',
  },
  calendar_list_events: {
    description:
      "Lists the upcoming events of the user's Apple Calendar. Use it for questions about their schedule, their meetings and what is coming up.",
    parameters: {
      days: { type: 'number', description: 'How many days ahead; by default 7.' },
    },
  },
  calendar_create_event: {
    description: "Creates a timed or all-day event in the user's Apple Calendar.",
    parameters: {
      title: { type: 'string', description: 'Title of the event.' },
      date: {
        type: 'string',
        description: 'Start of the event, such as "2026-03-25 14:00", or a date alone for an all-day event.',
      },
      duration_minutes: { type: 'number', description: 'By default 60; ignored for all-day events.' },
      all_day: { type: 'boolean', description: 'Whether the event takes the whole day; by default false.' },
      location: { type: 'string', description: 'Where it takes place.' },
      notes: { type: 'string', description: 'Notes on the event.' },
    },
    required: ['title', 'date'],
  },
  list_reminders: {
    description:
      "Lists the incomplete reminders of the user's Apple Reminders app. Use it for questions about their to-dos.",
    parameters: {
      list_name: { type: 'string', description: 'Name of the list; by default the default list.' },
      include_completed: { type: 'boolean', description: 'Also lists completed reminders; by default false.' },
    },
  },
  set_reminder: {
    description: "Creates a reminder in the user's Apple Reminders app.",
    parameters: {
      title: { type: 'string', description: 'What to be reminded of.' },
      due_date: { type: 'string', description: 'When it is due, such as "2026-03-25 14:00".' },
      notes: { type: 'string', description: 'Notes on the reminder.' },
    },
    required: ['title'],
  },
  set_timer: {
    description:
      'Starts a countdown timer, which shows a notification when the time is up. It is lost when the user quits Tarvio: tell them so when that may be before.',
    parameters: {
      minutes: {
        type: 'number',
        description: 'Minutes until the time is up. For a time of day, ask `get_system_info` first what time it is.',
      },
      label: { type: 'string', description: 'What the timer is for.' },
    },
    required: ['minutes'],
  },
  bluetooth_devices: {
    description:
      'Lists the paired Bluetooth devices and whether they are connected, or connects or disconnects one by name.',
    parameters: {
      action: { type: 'string', description: '"list" (the default), "connect" or "disconnect".' },
      device_name: {
        type: 'string',
        description: 'The device to connect or disconnect; a part of its name is enough.',
      },
    },
  },
  memory_read: {
    description: "Searches the user's persistent memory store.",
    parameters: {
      query: { type: 'string', description: 'What to look for.' },
    },
    required: ['query'],
  },
  memory_write: {
    description: "Saves something important to the user's persistent memory store.",
    parameters: {
      key: { type: 'string', description: 'A short label.' },
      content: { type: 'string', description: 'What to remember.' },
    },
    required: ['key', 'content'],
  },
} satisfies Record<string, ToolDefinition>
