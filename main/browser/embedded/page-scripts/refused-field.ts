/**
 * Runs on the focused element. Tells of the field in which a form was stopped, as the browser tells its user; empty when it is none.
 * Such a word stands outside of the page, where an agent can't read it.
 */
export const REFUSED_FIELD_SCRIPT = `function () {
  if (!this.matches(':user-invalid')) return ''
  const name = this.labels?.[0]?.innerText || this.ariaLabel || this.placeholder || this.name
  return 'The page does not take what stands in "' + name.trim().slice(0, 80) + '": ' + this.validationMessage
}`
