import { expect, test } from 'vitest'
import { fingerprint } from './build-client.ts'

test.each([
  { change: { VITE_PROVIDER_TEL: '+923001234567' }, buildsAnew: true },
  { change: { VITE_PROVIDER_COMPANY: 'Another' }, buildsAnew: true },
  { change: { VITE_PROVIDER_SITE: '' }, buildsAnew: false },
  { change: { PORT: '8080' }, buildsAnew: false },
])('with $change the screens are built anew: $buildsAnew', ({ change, buildsAnew }) => {
  const builtWith = (more = {}) => fingerprint(['vite.config.ts'], { VITE_PROVIDER_COMPANY: 'One', ...more })
  expect(builtWith(change) !== builtWith()).toBe(buildsAnew)
})
