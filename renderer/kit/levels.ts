/** What lies above what in a window. Pop-ups lie above everything that opens them; a dialog's own are inside it. */
export const levels = {
  content: 0,
  openCard: 1,
  panel: 10,
  toast: 90,
  toolApproval: 100,
  browserConfirmation: 110,
  popovers: 9_999,
  dialog: 10_000,
  zoom: 10_010,
  fileDrop: 10_020,
} as const

export type Level = keyof typeof levels
