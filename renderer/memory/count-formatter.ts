/** Groups the digits as the user's language does. */
export const countFormatter = new Intl.NumberFormat()
