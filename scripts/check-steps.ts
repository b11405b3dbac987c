import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const total = { passed: 0, failed: 0, skipped: 0 }

/** Checks the types, lint rules and format of all sources. */
export async function checkSources() {
  await check('types', 'typescript/bin/tsc', '--noEmit')
  await check('lint and format', '@biomejs/biome/bin/biome', 'check')
}

async function check(name: string, tool: string, ...args: string[]) {
  heading(name)
  const passed = await run(tool, args)
  total[passed ? 'passed' : 'failed']++
  if (passed) console.log('in order')
}

/** Runs the tests of these projects (`vitest.config.ts`), and adds the results to the totals. */
export async function runTests(name: string, projects: string[], settings: Record<string, string> = {}) {
  heading(name)
  const folder = mkdtempSync(join(tmpdir(), 'veltora-proof-'))
  const file = join(folder, 'counts.json')
  const args = ['run', ...projects.flatMap((project) => ['--project', project])]
  const passed = await run(
    'vitest/vitest.mjs',
    [...args, '--reporter=default', '--reporter=json', `--outputFile.json=${file}`],
    settings,
  )
  try {
    const counts = JSON.parse(readFileSync(file, 'utf8'))
    total.passed += counts.numPassedTests
    // A test file that can't be loaded has no failed test. Count it as one failure.
    total.failed += Math.max(counts.numFailedTests, passed ? 0 : 1)
  } catch {
    total.failed++
  }
  rmSync(folder, { recursive: true })
}

/** Reports a part that can't run on this machine. In CI, it counts as a failure. */
export function skipPart(reason: string) {
  console.log(`\n${reason}`)
  total[process.env.CI ? 'failed' : 'skipped']++
}

export function reportTotals() {
  const { passed, failed, skipped } = total
  console.log(`\n${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ''}`)
  process.exitCode = failed ? 1 : 0
}

const heading = (name: string) => console.log(`\n── ${name}`)

async function run(tool: string, args: string[], settings: Record<string, string> = {}): Promise<boolean> {
  const work = spawn(process.execPath, [join('node_modules', tool), ...args], {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, ...settings },
  })
  const [code] = await once(work, 'exit')
  return code === 0
}
