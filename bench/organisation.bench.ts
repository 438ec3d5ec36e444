/*
 * Times the deletion of a division full of agents against moving one of them. All agents are
 * created in Income, and the move is timed first, because the deletion takes away the division
 * that Income belongs to.
 */
import { createTestRuntime } from '../main/agents/runtime/run/runtime-fixture.ts'
import { type Figure, timeInTurns } from './figure.ts'

const PEOPLE = 100

/** The pages are told once, not for each of the people. */
export async function measure(): Promise<Figure[]> {
  const cleanups: (() => unknown)[] = []
  const { services } = await createTestRuntime({ after: (cleanup) => void cleanups.push(cleanup as never) })
  const { agentManager, orgFiles, orgChartOperations, agentSections } = services
  await agentManager.reloadForCurrentProfile()
  const find = (wanted: string) => orgFiles.readOrgDepartments().find(({ name }) => name === wanted)!
  const [income, promotion] = [find('Income'), find('Promotion')]
  const people: string[] = []
  for (let count = 0; count < PEOPLE; count++) {
    const agent = await agentManager.records.createAgent({
      name: `Agent ${count}`,
      role: 'works',
      sectionId: income.id,
    })
    people.push(agent.id)
  }
  // There and back, so each of the nine rounds starts from Income.
  const [moving] = await timeInTurns(9, () => {
    agentSections.moveAgentToSection(people[0]!, promotion.id)
    agentSections.moveAgentToSection(people[0]!, income.id)
  })
  // One round only, as the division is gone after it.
  const [deleting] = await timeInTurns(1, () => orgChartOperations.deleteDivision(income.divisionId!, { force: true }))
  // In reverse, so what was set up last is taken down first.
  for (const cleanup of cleanups.reverse()) await cleanup()
  return [
    {
      figure: `deleting a division of ${PEOPLE} agents`,
      measured: deleting!,
      yardstick: 'moving one agent there and back',
      yardstickMeasured: moving!,
    },
  ]
}
