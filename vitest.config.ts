import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'
import { slowdownFactor, testTimeouts } from './scripts/test-timeouts.ts'
import { textsPlugin } from './scripts/texts-plugin.ts'

// Without this, the log would cut off the labels of test tables after 40 characters.
const chaiConfig = { truncateThreshold: 120 }

export default defineConfig({
  test: {
    projects: [
      { test: { name: 'contract', include: ['contract/**/*.test.ts'], chaiConfig } },
      {
        test: {
          name: 'server',
          include: ['server/**/*.test.ts', 'scripts/**/*.test.ts'],
          chaiConfig,
          globalSetup: 'server/testing/prepare.ts',
          // Test files that run in the same worker share the server's modules, because loading them for each file takes longer
          // than most tests.
          isolate: false,
          setupFiles: 'server/testing/after-file.ts',
          // The embedded database sets a timer that is too long when a test sets the clock back.
          execArgv: ['--disable-warning=TimeoutOverflowWarning'],
        },
      },
      {
        plugins: [react(), textsPlugin()],
        test: {
          name: 'client',
          include: ['client/**/*.test.{ts,tsx}'],
          chaiConfig,
          environment: 'jsdom',
          setupFiles: 'client/testing/setup.ts',
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['journeys/**/*.test.ts'],
          chaiConfig,
          globalSetup: 'journeys/prepare.ts',
          ...testTimeouts(120),
          // Wait for an expected element as long as Playwright does: on a busy machine one second is not enough.
          expect: { poll: { timeout: 30_000 * slowdownFactor() } },
        },
      },
    ],
  },
})
