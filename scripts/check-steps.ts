import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const totals = { passed: 0, skipped: 0 }
const failures: string[] = []

/** Checks the types, lint rules and format of all sources. */
export async function checkSources() {
  await runCheck('types', 'typescript/bin/tsc', '--noEmit')
  await runCheck('lint and format', '@biomejs/biome/bin/biome', 'check')
}

async function runCheck(name: string, tool: string, ...args: string[]) {
  printHeading(name)
  if (!(await runTool(tool, args))) return void failures.push(name)
  totals.passed++
  console.log('in order')
}

/** The part of Vitest's JSON report that is read here. */
interface JsonReport {
  numPassedTests: number
  testResults: {
    name: string
    assertionResults: { status: string; fullName: string; failureMessages: string[] }[]
  }[]
}

/** Runs the tests of these projects (`vitest.config.ts`), and adds the results to the totals. */
export async function runTests(name: string, projects: string[], settings: Record<string, string> = {}) {
  printHeading(name)
  const folder = mkdtempSync(join(tmpdir(), 'veltora-proof-'))
  const reportFile = join(folder, 'report.json')
  const args = ['run', ...projects.flatMap((project) => ['--project', project])]
  const hasPassed = await runTool(
    'vitest/vitest.mjs',
    [...args, '--reporter=default', '--reporter=json', `--outputFile.json=${reportFile}`],
    settings,
  )
  const failureCount = failures.length
  if (existsSync(reportFile)) {
    const report: JsonReport = JSON.parse(readFileSync(reportFile, 'utf8'))
    totals.passed += report.numPassedTests
    for (const file of report.testResults)
      for (const test of file.assertionResults)
        if (test.status === 'failed')
          failures.push(`${name}, ${file.name}\n${test.fullName}\n${test.failureMessages.join('\n')}`)
  }
  if (!hasPassed && failures.length === failureCount)
    failures.push(`${name}: the run failed outside its tests, for example because a file could not be loaded`)
  rmSync(folder, { recursive: true })
}

/** Reports a part that can't run on this machine. In CI, it counts as a failure. */
export function skipPart(reason: string) {
  console.log(`\n${reason}`)
  if (process.env.CI) failures.push(reason)
  else totals.skipped++
}

/** Prints the totals. Repeats the failures before them, because a test's failure may stand thousands of lines earlier. */
export function reportTotals() {
  for (const failure of failures) console.log(`\nFailed: ${failure}`)
  const { passed, skipped } = totals
  console.log(`\n${passed} passed, ${failures.length} failed${skipped ? `, ${skipped} skipped` : ''}`)
  process.exitCode = failures.length ? 1 : 0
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
