/** The window has a frame of its own, and nothing behind it can be seen. */
export const isFramed = () => document.documentElement.hasAttribute('data-framed')

/** A narrow window with a frame is filled by the chat as it is. Its usual width stands in `framed-window.css`. */
export const canChatBeWider = () => !isFramed() || innerWidth > 744
