export type OrbTemplate = { id: string; name: string; desc: string; icon: string; prompt: string }

export const TEMPLATES: readonly OrbTemplate[] = [
  {
    id: 'todo-list',
    name: 'Todo List',
    desc: 'Tasks with priorities and due dates',
    icon: '✓',
    prompt:
      "Build me a todo list orb. Each task has a priority of low, medium or high, a due date and a toggle for completion. Keep the tasks in a database. Show a progress bar at the top with the percentage of today's tasks that are done. Let me filter by priority. Sort the tasks by due date.",
  },
  {
    id: 'meeting-notes',
    name: 'Meeting Notes',
    desc: 'Capture and search by meaning',
    icon: '✎',
    prompt:
      'Build me an orb for meeting notes. Each meeting has a title, attendees and notes. Store the meetings in a database. Index the notes for vector search as well. Show my recent meetings in a list. Let me search all notes by meaning.',
  },
  {
    id: 'email-drafter',
    name: 'Email Drafter',
    desc: 'Polish emails with AI tone control',
    icon: '✉',
    prompt:
      'Build me an orb that polishes emails. I enter the recipient, the subject and a rough draft. The AI rewrites the draft in the tone I choose: formal, casual, friendly or apologetic. Show the polished result with a copy button. Save my recent drafts in a database.',
  },
  {
    id: 'code-snippets',
    name: 'Code Snippets',
    desc: 'Save and search code with tags',
    icon: '⟨⟩',
    prompt:
      'Build me an orb for code snippets. Each snippet has a title, a language tag and the code. Store the snippets in a database. Show them in a scrollable list with language badges. Let me search by title or content. Show the code in a monospace face with a copy button.',
  },
  {
    id: 'habit-tracker',
    name: 'Habit Tracker',
    desc: 'Daily habits with streaks',
    icon: '◉',
    prompt:
      'Build me a habit tracker orb. I check off my daily habits day by day. Show a streak counter for each habit. Show the overall completion percentage as a progress bar. Keep everything in a database.',
  },
  {
    id: 'bookmarks',
    name: 'Bookmarks',
    desc: 'Save links with tags',
    icon: '◆',
    prompt:
      'Build me a bookmarks orb. Each link has a title and tags. Store the links in a database. Show them in a list grouped by tag. Let me search by title or link. A click opens the link in the browser.',
  },
]
