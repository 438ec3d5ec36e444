/*
 * Checks the disk and battery readings with fake programs, first with output and then with
 * failures. The comparison is partial because the other fields depend on the computer that runs
 * the test.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSystemInfoTool } from './system-info-tool.ts'
import { createTestDevice } from './tools-fixture.ts'

test('the computer is described with what its programs tell', async (t) => {
  const { programs } = createTestDevice(t)
  programs.install('df', 'echo "Filesystem Size Used Avail"; echo "/dev/disk1 460Gi 200Gi 250Gi 45% /"')
  programs.install('pmset', 'echo "-InternalBattery-0 (id=1)	85%; discharging; 4:10 remaining"')
  const { get_system_info } = createSystemInfoTool({ programs, platform: 'darwin' })
  assert.partialDeepStrictEqual(await get_system_info(), { disk: '250Gi free of 460Gi', battery: '85%' })
  for (const program of ['df', 'pmset']) programs.install(program, 'exit 1')
  assert.partialDeepStrictEqual(await get_system_info(), { disk: 'N/A', battery: 'N/A' })
})
