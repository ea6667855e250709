import { spawnSync } from 'node:child_process';
import type { Reporter, TestCase, TestModule } from 'vitest/node';
import { minuteMs } from '../../common/time/durations.ts';

/** Longer than any test may take, its second try included. */
const silenceMs = 15 * minuteMs;

/**
 * A test that never gives way is stopped by no timeout. Should a run stand still, this says which tests are running and
 * ends it.
 */
export default class EndHungRun implements Reporter {
  readonly #running = new Set<TestModule | TestCase>();
  readonly #alarm = setTimeout(() => this.#end(), silenceMs).unref();

  onTestModuleStart(module: TestModule): void {
    this.#begins(module);
  }
  onTestCaseReady(test: TestCase): void {
    this.#begins(test);
  }
  onTestCaseResult(test: TestCase): void {
    this.#ends(test);
  }
  onTestModuleEnd(module: TestModule): void {
    this.#ends(module);
  }

  #begins(what: TestModule | TestCase): void {
    this.#running.add(what);
    this.#alarm.refresh();
  }

  #ends(what: TestModule | TestCase): void {
    this.#running.delete(what);
    this.#alarm.refresh();
  }

  #end(): void {
    const names = [...this.#running].map((each) => (each.type === 'module' ? each.moduleId : each.fullName));
    console.error(`Nothing has happened for ${silenceMs / minuteMs} minutes. Running:`, names);
    spawnSync('ps', ['-N', '--ppid', '2', '--forest', '-o', 'pid,ppid,stat,wchan:24,time,args'], { stdio: 'inherit' });
    spawnSync('pkill', ['-KILL', '-P', `${process.pid}`]);
    process.exit(1);
  }
}
