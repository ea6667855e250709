import { expect, test } from 'vitest';
import { standInPrograms } from '../support/stand-in-programs.ts';
import { seriousProblems } from './accessibility.ts';
import { newProfile, openPage } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { button } from './models-page.ts';

const codex = `[ "$*" = login ] || exit 1
echo https://auth.openai.com/oauth >&2; exec /bin/sleep 20`;

// No engine runs a plan yet, so the link plays what one would add: the offer, and the check that passes.
test('a plan is signed in from the Models page, in the browser or with a code', async () => {
  const runtime = await launchSetUpRuntime({
    fake: false,
    env: { PATH: standInPrograms({ codex, ps: 'exec /bin/ps "$@"' }) },
  });
  const report = { ...(await runtime.call('accounts.detect')), cannotRun: [] };
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  link.answer = ({ method }) => (method === 'accounts.detect' ? report : undefined);
  const page = await openPage(runtime, { profile, route: '/settings/models' });

  await button(page, 'ChatGPT plan').click();
  await page.getByText('Finish signing in in your browser…').waitFor();
  await expect.poll(() => link.answered).toContain('accounts.add');
  const [account] = await runtime.call('accounts.list');
  link.push('account.upserted', { ...account, state: 'ok' });
  await page.getByText('ChatGPT account signed in').waitFor();

  const second = { ...account, id: 'acc_second', label: 'Codex 2' };
  const started = { ...second, signInUrl: 'https://auth.openai.com/codex/device', code: 'AB12-CD345' };
  link.answer = ({ method }) => ({ 'accounts.detect': report, 'accounts.add': started })[method];
  link.push('account.upserted', second);
  await page
    .getByRole('button', { name: /ChatGPT plan/ })
    .first()
    .click();
  await page.getByRole('dialog').getByText('AB12-CD345').waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  link.push('account.upserted', { ...second, state: 'ok' });
  await page.getByText('Codex 2 signed in').waitFor();
  await runtime.stop();
});
