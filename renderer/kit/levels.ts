/** What lies above what in a window. Pop-ups lie above everything that opens them; a dialog's own are inside it. */
export const levels = {
  content: 0,
  openCard: 1,
  panel: 10,
  toast: 90,
  popovers: 9_999,
  dialog: 10_000,
  notice: 10_005,
  zoom: 10_010,
  // These come by themselves and wait for a limited time, so whatever is open must not hide them.
  toolApproval: 10_011,
  browserConfirmation: 10_012,
  fileDrop: 10_020,
} as const

export type Level = keyof typeof levels
