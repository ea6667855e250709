import { expect, test } from 'vitest';
import { webSites } from '../../runtime/browser/browser.test-support.ts';
import { talkToModel } from '../support/talk-to-model.ts';

const signIn = `<title>Sign in</title><h1>Sign in</h1>
  <input type="password" value="left-by-the-site" autofocus
    style="position:absolute;left:100px;top:100px;width:300px;height:60px">`;

test('an agent reads a page without its secrets, and goes on when the person has signed in for it', async () => {
  const { at } = await webSites(() => signIn);
  const { model, say, runsAre, page, agentId } = await talkToModel();
  const call = (tool: string, args: object) => ({ tool: 'tools.call', args: { name: tool, args } });
  model.reply(call('browser.open', { url: at('1') }), 'I need you to sign in.', 'I go on.');
  await say('Look at my account');
  await runsAre('done');
  const read = model.requests.at(-1)?.results.at(-1)?.text;
  expect(read).toMatch(/heading "Sign in"[\s\S]*•••• \(password field\)/);
  expect(read).not.toContain('left-by-the-site');

  const { state } = await page.call('browser.subscribe', { agentId });
  const tab = state.tab;
  await expect.poll(() => page.heard('browser.frame').length).toBeGreaterThan(0);
  const point = { x: 200, y: 130, width: 1280, height: 860 };
  const mouse = { kind: 'mouse', button: 'left', ...point } as const;
  const input = (given: object) => page.call('browser.input', { agentId, tab, input: given as never });
  await input({ ...mouse, type: 'down' });
  await input({ ...mouse, type: 'up' });
  await input({ kind: 'text', text: '-and-mine' });
  await input({ kind: 'key', type: 'down', key: 'Enter' });
  await page.call('browser.takeover', { agentId, on: false });

  await runsAre('done', 'done');
  expect(model.requests.at(-1)?.news).toContain('The person handed my browser back.');
  const kept = (await page.call('secrets.list')).filter(({ kind }) => kind === 'password');
  expect(kept.map(({ label }) => label)).toContain('127.0.0.1 password');
}, 60_000);
