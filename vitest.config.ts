import { defineConfig } from 'vitest/config';

const moduleTests = '{common,runtime,app,fakes}/**/*.test.ts';
const mockingTests = '**/*.mocks.test.ts';

export default defineConfig({
  test: {
    reporters: 'minimal',
    projects: [
      // Files share their imports, which is most of a module test's time. So a test leaves no module's state changed,
      // and one that calls `vi.mock` is named `*.mocks.test.ts`.
      {
        test: { name: 'modules', include: [moduleTests], exclude: [mockingTests], isolate: false, testTimeout: 30_000 },
      },
      { test: { name: 'mocks', include: [`{common,runtime,app}/${mockingTests}`], testTimeout: 30_000 } },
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
