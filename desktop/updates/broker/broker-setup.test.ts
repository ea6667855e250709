import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { BrokerReport } from '../../../common/desktop/port-messages.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { BrokerSetup } from './broker-setup.ts';
import { runElevatedStep } from './elevated-step.ts';
import type { ScriptEnd } from './run-install-script.ts';

/** `checks` and `installs` are what the script answers, one after another. */
function setUp(folder = tempFolder()) {
  const script = join(folder, 'install.ps1');
  writeFileSync(script, 'install');
  const played = { checks: [] as number[], installs: [] as ScriptEnd[], answer: 0, isLocked: false };
  const asked: string[] = [];
  const reports: BrokerReport['state'][] = [];
  const states: string[] = [];
  const broker = new BrokerSetup({
    script,
    exe: 'tamsel.exe',
    background: false,
    localAppData: folder,
    listBuilds: () => [],
    dialogs: {
      async ask({ message }) {
        asked.push(message);
        return played.answer;
      },
    },
    report: ({ state }) => reports.push(state),
    changed: ({ state, why = '', older }) => states.push(`${state} ${why}${older ? 'older' : ''}`.trim()),
    log() {},
    run: async ([first]) =>
      (first === '-Check' ? { code: played.checks.shift() ?? 0 } : played.installs.shift()) ?? { code: 1 },
    takeLock: () => (played.isLocked ? undefined : () => {}),
  });
  const settled = async () => {
    for (let round = 0; round < 20; round++) await new Promise(setImmediate);
  };
  return { broker, played, asked, reports, states, settled, folder };
}

test('the first start asks, sets the broker up and looks whether it runs', async () => {
  const { broker, played, states, reports, settled } = setUp();
  played.checks = [2, 0];
  played.installs = [{ code: 0 }];
  broker.start();
  await settled();
  expect(states).toEqual(['asking', 'waiting', 'installed']);
  expect(reports).toEqual(['installed']);
});

test.each([
  ['later', 1, undefined, 2, 'missing later'],
  ['declined', 0, { code: 1223 }, 2, 'missing declined'],
  ['unanswered', 0, { late: true }, 3, 'missing unansweredolder'],
  ['failed', 0, { code: 4 }, 2, 'missing failed'],
] as const)('"%s" is remembered: only the button asks again', async (outcome, answer, install, found, shown) => {
  const first = setUp();
  Object.assign(first.played, { checks: [found], installs: [install], answer });
  first.broker.start();
  await first.settled();
  expect([first.reports, first.states.at(-1)]).toEqual([[outcome], shown]);

  const next = setUp(first.folder);
  Object.assign(next.played, { checks: [found, 0], installs: [{ code: 0 }] });
  next.broker.start();
  await next.settled();
  expect([next.asked, next.states]).toEqual([[], [shown]]);
  expect((await next.broker.setUp()).state).toBe('asking');
  await next.settled();
  expect(next.states.at(-1)).toBe('installed');
});

test('an install that the check does not confirm has failed; another company that asks is left to it', async () => {
  const { broker, played, states, settled } = setUp();
  played.checks = [2, 2];
  played.installs = [{ code: 0 }];
  broker.start();
  await settled();
  expect(states.at(-1)).toBe('missing failed');
  const other = setUp();
  Object.assign(other.played, { checks: [2], isLocked: true });
  other.broker.start();
  await other.settled();
  expect([other.asked, other.states]).toEqual([[], ['missing']]);
});

test('the step with administrator rights runs for a Windows account alone', async () => {
  const calls: string[][] = [];
  const step = (account: string) =>
    runElevatedStep({
      args: ['--broker-elevated', `--user-sid=${account}`],
      script: 'install.ps1',
      exe: 'tamsel.exe',
      run: async (_, args) => {
        calls.push(args);
        return { code: 4 };
      },
    });
  expect([await step('S-1-5-21-7'), await step('S-1-5-21 -Other'), await step('')]).toEqual([4, 1, 1]);
  expect(calls).toEqual([['-Elevated', '-UserSid', 'S-1-5-21-7', '-AppExe', 'tamsel.exe']]);
});
