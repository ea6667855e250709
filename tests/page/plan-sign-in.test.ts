import { expect, test } from 'vitest';
import { standInPrograms } from '../support/stand-in-programs.ts';
import { seriousProblems } from './accessibility.ts';
import { newProfile, openPage } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { mouse } from './hands.ts';
import { button } from './models-page.ts';

const codex = `[ "$*" = login ] || exit 1
echo https://auth.openai.com/oauth >&2; exec /bin/sleep 20`;

// The stand-in only signs in, so the link plays the check that passes.
test('a plan is signed in from the Models page, in the browser or with a code', async () => {
  const runtime = await launchSetUpRuntime({
    fake: false,
    env: { PATH: standInPrograms({ codex, ps: 'exec /bin/ps "$@"' }) },
  });
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { profile, route: '/settings/models' });

  await button(page, 'ChatGPT plan').click();
  await page.getByText('Finish signing in in your browser…').waitFor();
  await expect.poll(() => link.answered).toContain('accounts.add');
  const [account] = await runtime.call('accounts.list');
  link.push('account.upserted', { ...account, state: 'ok' });
  await page.getByText('ChatGPT account signed in').waitFor();

  const second = { ...account, id: 'acc_second', label: 'Codex 2' };
  const started = { ...second, signInUrl: 'https://auth.openai.com/codex/device', code: 'AB12-CD345' };
  link.answer = ({ method }) => (method === 'accounts.add' ? started : undefined);
  link.push('account.upserted', second);
  await page.getByText('Codex 2').waitFor();
  // The new row moves the button, and scrolling may bring it back under the resting mouse.
  await mouse.press(page.getByRole('button', { name: /ChatGPT plan/ }).first());
  await page.getByRole('dialog').getByText('AB12-CD345').waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  link.push('account.upserted', { ...second, state: 'ok' });
  await page.getByText('Codex 2 signed in').waitFor();

  const third = { ...account, id: 'acc_third', label: 'Codex 3' };
  link.answer = ({ method }) =>
    method === 'accounts.add' ? { ...third, signInUrl: 'https://auth.openai.com/paste', paste: true } : undefined;
  link.refuse = ({ method }) =>
    method === 'accounts.loginCode' ? { code: 'unavailable', message: 'Not now.' } : undefined;
  link.push('account.upserted', third);
  await page.getByText('Codex 3').waitFor();
  await mouse.press(page.getByRole('button', { name: /ChatGPT plan/ }).first());
  const field = page.getByRole('textbox', { name: 'Code from the page' });
  await field.fill('XY-99');
  await field.press('Enter');
  await page.getByText('Not now.').waitFor();
  // The code is still there.
  await page.getByRole('button', { name: 'Done' }).click();
  await expect.poll(() => link.sent('accounts.loginCode')).toMatchObject(Array(2).fill({ params: { code: 'XY-99' } }));
  await runtime.stop();
});
