/** For what a page says or offers on a Mac alone. Unit tests have no `tarvio`. */
export const IS_MAC = typeof tarvio !== 'undefined' && tarvio.platform === 'darwin'
