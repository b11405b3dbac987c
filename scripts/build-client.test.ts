import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hashSources, keepOldFiles } from './build-client.ts'

test.each([
  { change: { VITE_PROVIDER_TEL: '+923001234567' }, buildsAnew: true },
  { change: { VITE_PROVIDER_COMPANY: 'Another' }, buildsAnew: true },
  { change: { VITE_PROVIDER_SITE: '' }, buildsAnew: false },
  { change: { PORT: '8080' }, buildsAnew: false },
])(
  'with the changed environment variable $change, the client is rebuilt: $buildsAnew',
  ({ change, buildsAnew }) => {
    const builtWith = (more = {}) =>
      hashSources(['vite.config.ts'], { VITE_PROVIDER_COMPANY: 'One', ...more })
    expect(builtWith(change) !== builtWith()).toBe(buildsAnew)
  },
)

test('client files of an earlier release are kept for a month after a newer release has replaced them', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-releases-'))
  const day = 86_400_000
  const names = (release: string) => readdir(join(folder, release, 'assets'))
  const build = async (release: string, files: string[], before?: string, at = 0) => {
    await mkdir(join(folder, release, 'assets'), { recursive: true })
    for (const file of files) await writeFile(join(folder, release, 'assets', file), file)
    if (before) await keepOldFiles(join(folder, before), join(folder, release), at)
    return names(release)
  }
  try {
    await build('1', ['main-1.js', 'same.js'])
    // Release 1 was in use for six weeks before release 2 replaced it.
    expect(await build('2', ['main-2.js', 'same.js'], '1', 42 * day)).toEqual([
      'main-1.js',
      'main-2.js',
      'same.js',
    ])
    expect(await build('3', ['main-3.js'], '2', 62 * day)).toEqual([
      'main-1.js',
      'main-2.js',
      'main-3.js',
      'same.js',
    ])
    expect(await build('4', ['main-4.js'], '3', 80 * day)).toEqual([
      'main-2.js',
      'main-3.js',
      'main-4.js',
      'same.js',
    ])
  } finally {
    await rm(folder, { recursive: true })
  }
})
