import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{bridge,host,shared,lib,pages,service}/**/*.test.{ts,tsx}'],
          setupFiles: ['scripts/unitSetup.ts'],
          // Far more than any of them takes, for machines that are busy with other things.
          testTimeout: 20_000,
        },
      },
      {
        test: {
          name: 'window',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 4,
        },
      },
    ],
  },
});
