/**
 * Tells of the field in which a form was stopped, as the browser tells its user; empty when there is none. Such a word stands
 * outside of the page, where an agent can't read it.
 */
export const REFUSED_FIELD_SCRIPT = `(() => {
  const field = document.activeElement
  if (!field?.matches(':user-invalid')) return ''
  const name = field.labels?.[0]?.innerText || field.ariaLabel || field.placeholder || field.name
  return 'The page does not take what stands in "' + name.trim().slice(0, 80) + '": ' + field.validationMessage
})()`
