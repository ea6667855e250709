import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    reporters: 'minimal',
    projects: [
      { test: { name: 'modules', include: ['{common,runtime,app,fakes}/**/*.test.ts'], testTimeout: 30_000 } },
      {
        test: {
          name: 'flows',
          include: ['tests/**/*.test.ts'],
          globalSetup: 'tests/support/build-first.ts',
          testTimeout: 90_000,
          hookTimeout: 90_000,
          expect: { poll: { timeout: 20_000 } },
        },
      },
    ],
  },
});
