import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { ChildLimitExceeded, runInChildProcess } from './child-process.ts'

test.each([
  { script: 'that returns a result', does: 'sendResult(input.bytes.length)', outcome: 3 },
  {
    script: 'that exceeds its memory limit',
    does: 'for (const all = []; ; ) all.push([{}])',
    outcome: ChildLimitExceeded,
  },
  { script: 'in an endless loop', does: 'for (;;);', outcome: ChildLimitExceeded },
  { script: 'that throws an error', does: 'sendResult(input.not.there)', outcome: /input\.not/ },
])(
  'a script $script ends with its result or an error, and the server keeps running',
  async ({ does, outcome }) => {
    const folder = await mkdtemp(join(tmpdir(), 'veltora-aside-'))
    const script = pathToFileURL(join(folder, 'script.mjs'))
    const inner = JSON.stringify(new URL('child-process.mjs', import.meta.url).href)
    await writeFile(script, `import { sendResult, input } from ${inner}\n${does}`)
    const answer = runInChildProcess(script, { bytes: Buffer.from('abc') }, { megabytes: 30, seconds: 5 })
    if (typeof outcome === 'number') expect(await answer).toBe(outcome)
    else await expect(answer).rejects.toThrow(outcome)
    await rm(folder, { recursive: true })
  },
)
