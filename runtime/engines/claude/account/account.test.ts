import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { minuteMs } from '../../../../common/time/durations.ts';
import { standInPrograms } from '../../../../tests/support/stand-in-programs.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { anAccount } from '../../../models/accounts/account.test-support.ts';
import { jsonLines } from '../input-lines.ts';
import { readInitPayload } from './init-payload.ts';
import { claudeModelList } from './model-list.ts';

/** The real program tells a plan's usage only at its maker's server. This one prints what the test has laid out. */
async function signedIn() {
  const home = tempFolder();
  const script = 'cd "$CLAUDE_CONFIG_DIR"; echo "$1" >> calls; /bin/cat ./"$1"';
  const services = await testServices({}, { PATH: standInPrograms({ claude: script }) });
  const account = anAccount({ provider: 'claude', auth: 'cli', home });
  const engine = services.engines.get('claude');
  const answer = (request_id: string, response: object) => ({
    type: 'control_response',
    response: { request_id, response },
  });
  const usage = {
    rate_limits_available: true,
    subscription_type: 'max',
    rate_limits: { five_hour: { utilization: 40 } },
  };
  return {
    models: () => engine.listModels(account),
    status: (status: object) => writeFileSync(join(home, 'auth'), JSON.stringify(status)),
    init: (init: object) => writeFileSync(join(home, '-p'), jsonLines([answer('init', init), answer('usage', usage)])),
    /** The answer, and the commands that it took. */
    async check(background = false) {
      services.clock.advance(minuteMs);
      writeFileSync(join(home, 'calls'), '');
      const check = await engine.checkAccount(account, { background });
      return { ...check, calls: readFileSync(join(home, 'calls'), 'utf8').trim().split('\n') };
    },
  };
}

test('a background check spares the status command while the probe shows the same login', async () => {
  const { status, init, check, models } = await signedIn();
  await expect(models()).rejects.toThrow('Claude Code did not answer the model list.');
  expect(await check()).toMatchObject({ state: 'error', message: 'Claude Code did not answer the account check.' });

  status({ loggedIn: true, authMethod: 'claude.ai', email: 'kim@example.org', subscriptionType: 'ultra' });
  init({ models: ['claude-opus-5-6'] });
  const known = { state: 'ok', plan: 'ultra', email: 'kim@example.org', limits: { windows: [{ usedPercent: 40 }] } };
  expect(await check(true)).toMatchObject({ ...known, calls: ['auth', '-p'] });
  init({ account: { email: 'kim@example.org' } });
  expect(await check(true)).toMatchObject({ ...known, calls: ['-p'] });
  expect(await models()).toMatchObject([{ model: 'claude-opus-5-6' }]);
  expect((await check()).calls).toEqual(['auth', '-p']);

  init({ account: { email: 'other@example.org' } });
  status({ loggedIn: true, subscriptionType: 'free' });
  expect(await check(true)).toMatchObject({ state: 'error', plan: 'free', calls: ['-p', 'auth'] });
  status({ loggedIn: false });
  expect((await check(true)).state).toBe('needs_login');
});

test('aliases become full ids, each listed once', () => {
  const models = [
    { value: 'default', description: 'claude-opus-9 or claude-sonnet-9' },
    { value: 'fable', resolvedModel: 'claude-fable-5-2', supportedEffortLevels: ['minimal', 'low', 'odd', 'max'] },
    { value: 'sonnet[1m]', resolvedModel: 'claude-sonnet-5-6[1m]' },
    { value: 'haiku', description: 'claude-haiku-4-5', supportsEffort: false },
    'claude-fable-5-2',
    'opusplan',
  ];
  expect(claudeModelList(readInitPayload({ models }), new Map([['claude-fable-5-2', 7]]))).toMatchObject([
    { model: 'claude-fable-5-2', name: 'Claude Fable 5.2', efforts: ['low', 'max'], contextTokens: 7 },
    { model: 'claude-sonnet-5-6-1m', contextTokens: 1_000_000 },
    { model: 'claude-haiku-4-5', efforts: [] },
  ]);
});
