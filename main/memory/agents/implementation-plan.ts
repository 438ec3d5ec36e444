/** How an agent's model is asked to plan a task before the agent works on it, and how its answer is read. */

export function buildImplementationPlanPrompt(task: string): string {
  return `You are creating an implementation plan for a task. Think step by step.

## Task

${task}

## Instructions

1. Analyse what the task requires.
2. Break it into concrete steps, in the order in which they are to be done.
3. For each step, name the files to modify and what to change in them.
4. Output the plan under a "## Plan" header.
5. Make each step verifiable on its own.

Do NOT implement anything. Only plan. Be specific: give file paths and function names where possible.`
}

/** Without a heading "## Plan" the whole reply is the plan. */
export function extractPlanSection(reply: string): string {
  const heading = /## Plan[^\S\n]*\n/.exec(reply)
  if (!heading) return reply
  const plan = reply.slice(heading.index + heading[0].length)
  const end = /\n(?:## |---)/.exec(plan)
  return plan.slice(0, end?.index).trim()
}
