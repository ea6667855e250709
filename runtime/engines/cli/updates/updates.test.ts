import { expect, onTestFinished, test, vi } from 'vitest';
import { dayMs, minuteMs } from '../../../../common/time/durations.ts';
import { emptyMachine } from '../../../../tests/support/empty-machine.ts';
import { standInPrograms } from '../../../../tests/support/stand-in-programs.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { anAccount } from '../../../models/accounts/account.test-support.ts';
import { scheduleCliUpdates } from './schedule-cli-updates.ts';
import { cliUpdateCommand, updateCodingCli } from './update-coding-cli.ts';

/** A Codex whose update does `update`, in a company that is no demo. */
async function withCodex(update: string) {
  const codex = `v="$HOME/version"
if [ "$1" = update ]; then [ -z "$OPENAI_API_KEY" ] || exit 9; ${update}
elif [ -f "$v" ]; then /bin/cat "$v"; else echo codex-cli 0.172.0; fi`;
  const PATH = standInPrograms({ codex, ps: 'exec /bin/ps "$@"' });
  const refresh = vi.fn(async () => {});
  const services = await testServices({ catalog: { refresh } }, { PATH, OPENAI_API_KEY: 'sk-1' });
  // The finder stays that of the test profile, so it finds no program of this machine.
  const { outside } = services;
  services.outside = { ...outside, env: { ...outside.env, OSTREL_TEST_DATA: undefined } };
  Object.assign(services.accounts, { demo: false });
  services.accounts.store.save(anAccount({ provider: 'codex', auth: 'cli' }));
  return { services, refresh };
}

test.each([
  ['echo "codex-cli 0.180.0 (new)" > "$v"', 'updated', /^Codex 0\.180\.0 is not on the verified list/],
  ['true', 'current', /^$/],
  ['exit 3', 'failed', /^Codex update failed$/],
])('an update that runs `%s` is %s', async (script, outcome, warning) => {
  const { services, refresh } = await withCodex(script);
  expect(await updateCodingCli(services, 'codex')).toBe(outcome);
  expect(services.log.entries.find(({ level }) => level === 'warn')?.message ?? '').toMatch(warning);
  expect(refresh).toHaveBeenCalledTimes(outcome === 'updated' ? 1 : 0);
});

test('a CLI is left alone while it runs, when nobody uses it, and in a test profile', async () => {
  const { services } = await withCodex('exit 3');
  services.supervisor.spawn({ command: '/bin/sleep', args: ['30'], owner: 'codex:acc_1', env: {} });
  expect([await updateCodingCli(services, 'codex'), await updateCodingCli(services, 'claude')]).toEqual([
    'busy',
    'unused',
  ]);
  services.outside = emptyMachine(tempFolder());
  expect(await updateCodingCli(services, 'codex')).toBe('unused');
});

test.each([
  [String.raw`C:\Users\k\AppData\Local\OpenAI\Codex\bin\1a\codex.exe`, [], undefined],
  ['/Applications/Codex.app/Contents/Resources/codex', [], undefined],
  [
    'node.exe',
    [String.raw`C:\NPM\node_modules\@openai\codex\bin\codex.js`],
    '/d /s /c npm install -g @openai/codex@latest',
  ],
  [String.raw`C:\tools\codex.exe`, [], 'update'],
])('%s %s is updated with: %s', (command, prefixArgs, args) => {
  const npm = { command: 'npm.cmd', prefixArgs: [], path: 'npm.cmd' };
  const program = { command, prefixArgs, path: String.raw`C:\npm\codex.cmd` };
  expect(cliUpdateCommand('codex', program, npm, 'win32')?.args.join(' ')).toBe(args);
});

test('a busy CLI is tried again soon, a failed one much later, and none after the stop', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const tried: string[] = [];
  const stop = scheduleCliUpdates(async (provider) => {
    tried.push(provider);
    if (provider === 'claude') throw new Error('Broken.');
    return 'busy';
  });
  await vi.advanceTimersByTimeAsync(12 * minuteMs);
  stop();
  await vi.advanceTimersByTimeAsync(dayMs);
  expect(tried).toEqual(['claude', 'codex', 'codex']);
});
