import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const totals = { passed: 0, failed: 0, skipped: 0 }

/** Checks the types, lint rules and format of all sources. */
export async function checkSources() {
  await runCheck('types', 'typescript/bin/tsc', '--noEmit')
  await runCheck('lint and format', '@biomejs/biome/bin/biome', 'check')
}

async function runCheck(name: string, tool: string, ...args: string[]) {
  printHeading(name)
  const hasPassed = await runTool(tool, args)
  totals[hasPassed ? 'passed' : 'failed']++
  if (hasPassed) console.log('in order')
}

/** Runs the tests of these projects (`vitest.config.ts`), and adds the results to the totals. */
export async function runTests(name: string, projects: string[], settings: Record<string, string> = {}) {
  printHeading(name)
  const folder = mkdtempSync(join(tmpdir(), 'veltora-proof-'))
  const countsFile = join(folder, 'counts.json')
  const args = ['run', ...projects.flatMap((project) => ['--project', project])]
  const hasPassed = await runTool(
    'vitest/vitest.mjs',
    [...args, '--reporter=default', '--reporter=json', `--outputFile.json=${countsFile}`],
    settings,
  )
  try {
    const counts = JSON.parse(readFileSync(countsFile, 'utf8'))
    totals.passed += counts.numPassedTests
    // A test file that can't be loaded has no failed test. Count it as one failure.
    totals.failed += Math.max(counts.numFailedTests, hasPassed ? 0 : 1)
  } catch {
    totals.failed++
  }
  rmSync(folder, { recursive: true })
}

/** Reports a part that can't run on this machine. In CI, it counts as a failure. */
export function skipPart(reason: string) {
  console.log(`\n${reason}`)
  totals[process.env.CI ? 'failed' : 'skipped']++
}

export function reportTotals() {
  const { passed, failed, skipped } = totals
  console.log(`\n${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ''}`)
  process.exitCode = failed ? 1 : 0
}

const printHeading = (name: string) => console.log(`\n── ${name}`)

async function runTool(
  tool: string,
  args: string[],
  settings: Record<string, string> = {},
): Promise<boolean> {
  const toolProcess = spawn(process.execPath, [join('node_modules', tool), ...args], {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, ...settings },
  })
  const [code] = await once(toolProcess, 'exit')
  return code === 0
}
