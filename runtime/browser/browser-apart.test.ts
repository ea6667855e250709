import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { noteColleagues } from '../visibility/colleague-turn.ts';
import { webSites } from './browser.test-support.ts';

test('a turn for others neither reads the owner’s pages in the agent’s browser nor has its sign-ins', async () => {
  const { services, mara, ann, chat } = await testCompany();
  onTestFinished(() => services.browsers.close());
  services.settings.update({ security: { mode: 'trust', money: 'yes', message: 'yes', publish: 'yes' } });
  const turnFor = (...people: string[]) => {
    const call = toolsOf(services, mara, { conversationId: chat([mara]) });
    noteColleagues(services, call.turn.runId, people);
    return call;
  };
  const { at } = await webSites((_, { cookie }) => ({
    headers: { 'set-cookie': 'session=1; Max-Age=9999' },
    body: `<title>Bank</title><h1>${cookie ? 'BALANCE 1234' : 'Please sign in'}</h1> <label>PIN code <input value="4711"></label>`,
  }));
  const url = at('1');
  const owner = turnFor();
  await owner('browser.open', { url });
  expect((await owner('browser.open', { url })).text).toContain('BALANCE');

  const mail = turnFor('app:shop');
  const reads = { tabs: {}, snapshot: { tab: 't1' }, extract: {}, find: { query: 'BALANCE' }, screenshot: {} };
  for (const [name, args] of Object.entries(reads)) {
    const { text } = await mail(`browser.${name}`, args);
    expect([name, text]).toEqual([name, expect.not.stringMatching(/1234|Bank/)]);
  }
  const shown = await mail('browser.show', { where: 'chat' });
  expect(shown).toMatchObject({ isError: true, text: expect.stringContaining('the sender of a mail') });
  /** An address of this PC is asked about for others. */
  const opened = async (call: typeof mail) => {
    const read = call('browser.open', { url });
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
    return (await read).text;
  };
  expect(await opened(mail)).toContain('Please sign in');
  const [, ref] = /"PIN code".*?\[ref=(\w+)\]/.exec((await mail('browser.snapshot', {})).text) ?? [];
  expect((await mail('browser.extract', { ref })).text).toContain('read for the owner alone');
  // Its next turn goes on there; one for somebody else begins anew.
  expect(await opened(turnFor('app:shop'))).toContain('BALANCE');
  expect(await opened(turnFor('app:shop', ann))).toContain('Please sign in');
  expect((await owner('browser.extract')).text).toContain('BALANCE');

  expect(services.browsers.agents()).toEqual([mara]);
  await services.browsers.close();
  expect(readdirSync(join(services.paths.data, 'browser-profiles', 'passing'))).toEqual([]);
}, 90_000);
