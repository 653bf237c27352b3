import { defineConfig } from 'vitest/config';

// Far more than anything takes: only what never comes is to fail, however busy the machine is.
const patience = {
  expect: { poll: { timeout: 30_000 } },
  testTimeout: 300_000,
  hookTimeout: 300_000,
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...patience,
          name: 'unit',
          include: ['{bridge,host,shared,lib,pages,service,scripts}/**/*.test.{ts,tsx}'],
          setupFiles: ['scripts/unitSetup.ts'],
        },
      },
      {
        test: {
          ...patience,
          name: 'window',
          include: ['e2e/**/*.test.ts'],
          globalSetup: 'e2e/buildOnce.ts',
          // A window keeps less than one core busy.
          maxWorkers: '75%',
        },
      },
    ],
  },
});
