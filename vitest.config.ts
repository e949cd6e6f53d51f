import { defineConfig } from 'vitest/config'
import { pageScriptsOfTests } from './scripts/page-script.mjs'

export default defineConfig({
  plugins: [pageScriptsOfTests],
  test: {
    // Generous, for machines that do other work besides: a time-out here means "hangs", never "slow".
    testTimeout: 300_000,
    hookTimeout: 120_000,
    // Without it a check that is tried again gives up after one second.
    expect: { poll: { timeout: 60_000 } },
    // The Mac's own folder for temporary files is a link, and has so long a path that no socket can lie below it.
    // On Linux programs speak the person's language, and some tests compare what they say.
    env: process.platform === 'darwin' ? { TMPDIR: '/private/tmp' } : { LC_ALL: 'C.UTF-8' },
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['src/**/*.test.{ts,tsx}'] },
      },
      {
        extends: true,
        test: {
          name: 'whole',
          include: ['tests/**/*.test.ts'],
          globalSetup: 'tests/harness/built-files.ts',
          // Each starts browsers and daemons, which need cores of their own.
          maxWorkers: '50%',
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
