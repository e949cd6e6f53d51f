import { defineConfig } from 'vitest/config'
import { pageScriptsOfTests } from './scripts/page-script.mjs'

// Generous, for machines that do other work besides: a time-out here means "hangs", never "slow".
const patience = { testTimeout: 30_000, hookTimeout: 30_000 }

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [pageScriptsOfTests],
        test: { ...patience, name: 'unit', include: ['src/**/*.test.{ts,tsx}'] },
      },
      {
        test: {
          ...patience,
          name: 'whole',
          include: ['tests/**/*.test.ts'],
          globalSetup: 'tests/harness/build.ts',
          // Each starts browsers and daemons: more than two at a time starve each other.
          maxWorkers: 2,
          sequence: { groupOrder: 1 },
          testTimeout: 120_000,
        },
      },
    ],
  },
})
