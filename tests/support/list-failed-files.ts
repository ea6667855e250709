import { writeFileSync } from 'node:fs';
import type { Reporter, TestModule, TestRunEndReason } from 'vitest/node';

/** Leaves the names of the files that failed where `scripts/test-for-ci.ts` asks for them. */
export default class ListFailedFiles implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[], reason: TestRunEndReason): void {
    const list = process.env.LIST_FAILED_FILES;
    // An error outside the tests may be any file's, or no file's: there is nothing to try again.
    if (!list || errors.length > 0 || reason === 'interrupted') return;
    const failed = modules.filter((module) => !['passed', 'skipped'].includes(module.state()));
    writeFileSync(list, JSON.stringify(failed.map((module) => module.moduleId)));
  }
}
