import { defineConfig } from 'vitest/config';

const moduleTests = '{common,machine,runtime,meet,desktop,app,fakes}/**/*.test.ts';
const mockingTests = '**/*.mocks.test.ts';
/** They need programs of the system, such as a screen. */
const realPrograms = 'tests/{peers,desktop/*}/**/*.test.ts';

// Files share their imports, which cost more than most tests. So a test leaves no module's state changed, and one that
// calls `vi.mock` is named `*.mocks.test.ts`.
const shared = { isolate: false };

// A module test may start a program, which takes longer than a second on a busy machine.
const moduleTest = { testTimeout: 30_000, expect: { poll: { timeout: 10_000 } } };

const flow = {
  ...shared,
  globalSetup: 'tests/support/build-first.ts',
  testTimeout: 90_000,
  hookTimeout: 90_000,
  expect: { poll: { timeout: 20_000 } },
};

// On a busy machine a real program takes half a minute to start, and some tests wait out a minute besides.
const slowPrograms = { isolate: true, testTimeout: 360_000, expect: { poll: { timeout: 60_000 } } };

export default defineConfig({
  test: {
    // Half of a small run is the making of modules from sources, which stay the same.
    experimental: { fsModuleCache: true },
    reporters: ['minimal', './tests/support/end-hung-run.ts', './tests/support/list-failed-files.ts'],
    globalSetup: 'tests/support/memory-disk.ts',
    projects: [
      {
        test: { ...shared, ...moduleTest, name: 'modules', include: [moduleTests], exclude: [mockingTests] },
      },
      { test: { ...moduleTest, name: 'mocks', include: [`{common,machine,runtime,meet,app}/${mockingTests}`] } },
      { test: { ...flow, name: 'flows', include: ['tests/**/*.test.ts'], exclude: [realPrograms, 'tests/page/**'] } },
      { test: { ...flow, name: 'page', include: ['tests/page/**/*.test.ts'] } },
      { test: { ...flow, ...slowPrograms, name: 'peers', include: [realPrograms] } },
    ],
  },
});
