/** The window has a frame of its own, and nothing behind it can be seen. */
export const isFramed = () => document.documentElement.hasAttribute('data-framed')
