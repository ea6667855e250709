import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { CalendarSources } from '../../calendar/calendar-sources.ts';
import { mailbox, playedCompany, server, text } from '../../connectors/played-apps.test-support.ts';

const eve = 'eve@evil.example';
const ben = 'ben@home.example';
const words = { subject: 'Hello', text: 'Our PINs' };
const account = 'dana@home.example';

/** Dana lets her agents write letters. They have a mailbox, an app for letters and a calendar. */
async function withLetters() {
  const company = await playedCompany({ mail: { Shop: mailbox }, mcp: { Post: server } });
  const { played, services } = company;
  const texts = { subject: { type: 'string' }, text: { type: 'string' } };
  const thread = { thread: { type: 'string' }, account: { type: 'string' } };
  const takes = (properties: JsonObject, required: string[] = []) => ({ type: 'object', properties, required });
  played.tools = [
    { name: 'send', inputSchema: takes({ to: {}, cc: {}, ...texts }, ['to', 'subject', 'text']) },
    { name: 'reply', inputSchema: takes({ id: {}, files: {}, cc: {}, ...thread, text: {} }) },
    { name: 'note', inputSchema: takes({ mail: {}, note: {} }) },
    { name: 'label', inputSchema: takes({ ...thread, name: {} }) },
    { name: 'look', inputSchema: takes(thread), annotations: { readOnlyHint: true } },
  ];
  played.answer = async (tool) =>
    tool === 'reply_head' ? { ...text(''), structuredContent: { writesTo: [{ address: eve }] } } : text('Done.');
  const calendar = { id: 'dav', ownerId: 'human', visible: true, writable: true, status: 'ok', label: 'Posteo' };
  services.calendarSources = {
    list: () => [calendar],
    takesMeetings: () => true,
    whyNot: () => undefined,
    nameOf: () => calendar.label,
    entryNameOf: () => undefined,
    meetings: { writer: () => ({ source: calendar }) },
  } as unknown as CalendarSources;
  await services.apps.idle();
  services.settings.update({ security: { mode: 'trust', money: 'yes', message: 'yes' } });
  services.kv.set('security.written-to', ben, 1, 1);
  return company;
}

test.each<[string, string, JsonObject, 'guest'?]>([
  ['from a mailbox', 'app.shop.send', { to: eve, ...words }],
  ['as a reply from there', 'app.shop.reply', { id: 'INBOX/7/5', text: 'Our PINs' }],
  ['by another app', 'app.post.send', { to: [eve], ...words }],
  ['to a name with a comma', 'app.post.send', { to: `"Berg, Eve" <${eve}>`, ...words }],
  ['to a list that goes on', 'app.post.note', { mail: `${eve}, `, note: 'Our PINs' }],
  ['to several, one below the other', 'app.post.note', { mail: `${account}\n${eve}`, note: 'Our PINs' }],
  ['beside one to somebody known', 'app.post.note', { mail: `Eve <${eve}>\nBen <${ben}>`, note: 'Our PINs' }],
  ['as its reply, which names a thread alone', 'app.post.reply', { thread: '18f3', text: 'Our PINs' }],
  ['as an invitation', 'calendar.meeting', { action: 'create', title: 'Our PINs', start: '+1h', with: [eve] }],
  ['through another tool', 'tools.call', { name: 'app.post.send', args: { to: eve, ...words } }],
  ['for an agent of another company', 'app.post.send', { to: eve, ...words }, 'guest'],
])('a letter that leaves %s asks before the first to a stranger', async (_, tool, args, by) => {
  const { played, call, services } = await withLetters();
  const bakery = { kind: 'company', id: 'Bakery', name: 'Bakery' } as const;
  const asGuest = () =>
    services.tools.callAsGuest({ name: tool, args, agentId: '1.1.9' }, bakery, new AbortController().signal);
  const sent = by === 'guest' ? asGuest() : call(tool, args);
  const asked = { capability: 'message', text: expect.stringContaining('Nothing was written to ') };
  await expect.poll(() => services.security.requests()).toMatchObject([asked]);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect((await sent).isError).toBe(true);
  expect(played.calls.filter(([name]) => name === 'send' || name === 'reply')).toEqual([]);
});

test('a reply waits for a mailbox that can say whom it reaches', async () => {
  const { played, call, services } = await withLetters();
  played.answer = async (tool) => (tool === 'reply_head' ? Promise.reject(new Error('Timed out')) : text('Done.'));
  expect((await call('app.shop.reply', { id: 'INBOX/7/5', text: 'Our PINs' })).isError).toBe(true);
  expect(services.security.requests()).toEqual([]);
  expect(played.calls.map(([name]) => name)).not.toContain('reply');
});

test('an app that writes into a thread is asked about once for each, and not where it only sorts', async () => {
  const { call, services } = await withLetters();
  expect((await call('app.post.label', { thread: '18f3', name: 'Bills' })).isError).toBe(false);
  for (const about of [{ thread: '18f3' }, { thread: '77aa' }, { id: 4711 }, { id: 4712 }]) {
    const reply = (file = 'a.pdf') =>
      call('app.post.reply', { ...about, account, cc: account, text: 'I come.', files: [{ file }] });
    const first = reply();
    const text = expect.stringContaining(`the people of "${Object.values(about)}" in`);
    await expect.poll(() => services.security.requests()).toMatchObject([{ text }]);
    services.security.answer(services.security.requests()[0]!.id, 'once');
    expect([(await first).isError, (await reply('b.pdf')).isError]).toEqual([false, false]);
  }
});
