/**
 * The overlay window is mostly transparent. Its page reads these marks to know where the window takes the mouse and
 * where a press may move the window. Only components of the kit write them, so that the marked element is always the
 * visible surface itself: its whole rectangle takes clicks, and counts when the window is kept on the screen. The pop-ups
 * of the hosted sign-in service are not ours, and get them from `sign-in/clerk-hitbox-bridge.ts`.
 */

export const hitArea = { 'data-tarvio-hitbox': '' }
const interfacePointer = { 'data-tarvio-ui': '' }

/** A press in here never moves the window: text that can be selected, lists, sliders, canvases. */
export const stillMark = { 'data-no-drag': '' }

/** The chat card, panels and rows: a press on their empty parts moves the window. */
export const surfaceMarks = { ...hitArea, ...interfacePointer }

/** Pop-ups, dialogs and toasts. */
export const floatingMarks = { ...surfaceMarks, ...stillMark }

/** A page that fills a panel, and the layer of the pop-ups: the panel and the pop-ups themselves take the mouse. */
export const layerMarks = { ...interfacePointer, ...stillMark }

/** While such a place is open in a dialog, files that are dropped anywhere else are not meant for the chat. */
export const dropZoneMark = { 'data-drop-zone': '' }
