/** The files of the tools that agents write. */

export type ToolFile = { name: string; description: string; params: string; code: string }

const DESCRIPTION = '// '
const PARAMS = '// params: '

export function formatToolFile({ name, description, params, code }: ToolFile): string {
  return `// Auto-generated tool: ${name}
${DESCRIPTION}${foldLines(description)}
${PARAMS}${foldLines(params)}
module.exports = async function(args) {
${code}
}
`
}

/** What stands above the code. Somebody else may have written the file. */
export function readToolHeader(text: string): { description?: string; params: string } {
  const lines = text.split('\n')
  const [, second = ''] = lines
  return {
    description: second.startsWith(DESCRIPTION) ? second.slice(DESCRIPTION.length) : undefined,
    params: lines.find((line) => line.startsWith(PARAMS))?.slice(PARAMS.length) ?? '{}',
  }
}

/** Each stands in a comment, which ends with its line. */
function foldLines(text: string): string {
  return text.split(/[\r\n\u2028\u2029]+/).join(' ')
}
