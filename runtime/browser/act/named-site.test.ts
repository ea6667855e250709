import { expect, onTestFinished, test } from 'vitest';
import { asObject, asText } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { webSites } from '../browser.test-support.ts';
import { playedWindow } from '../person/played-window.test-support.ts';

// A yes to a step on one site is none for another, whatever stands in the tab by then.

const password = 'correct-horse-7';
const signIn = `<input aria-label="Password" type="password" oninput="fetch('/got/' + value)"> 
  <a href="#" onclick="location.href = location.href.replace('127.0.0.1', '127.0.0.2')">Elsewhere</a>`;
/** Leaves for another site at the first letter, where the next field waits for the keyboard. */
const leaving = `<input aria-label="Password" type="password" oninput="location.href = location.href.replace('127.0.0.1', '127.0.0.2').replace('leaving', 'waiting')">`;
const waiting = `<input autofocus aria-label="Name" oninput="fetch('/got/' + value)">`;

async function asking(where: 'own' | 'chat') {
  const { services, mara, chat } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const pages: Record<string, string> = { '/leaving': leaving, '/waiting': waiting };
  const { at, hits } = await webSites((path) => pages[path] ?? signIn);
  services.settings.update({ security: { mode: 'secure', web: 'yes' } });
  const { id } = await services.secrets.save({ label: 'Bank', kind: 'password', value: password });
  const own = toolsOf(services, mara, { conversationId: chat([mara]) });
  const call = where === 'own' ? own : playedWindow(services).inChat(own);
  const open = async (url: string) => asText(asObject((await call('browser.open', { url })).structured).tab);
  /** As another part of the agent does it. */
  const turnTo = (tab: string, url: string) => own('browser.open', { url, tab, where });
  const find = (query: string) => own('browser.find', { query, where });
  const isAsked = () => expect.poll(() => services.security.requests(), { timeout: 20_000 }).toHaveLength(1);
  const answer = async (choice: 'once' | 'decline') => {
    await isAsked();
    const [request] = services.security.requests();
    services.security.answer(request?.id ?? '', choice);
    return request?.summary;
  };
  const effects = () => hits.filter((hit) => hit.includes('/got/'));
  return { call, open, find, turnTo, isAsked, answer, effects, at, handle: `secret://${id}` };
}

const everywhere = test.each(['own', 'chat'] as const);

everywhere(
  '%s: what was allowed for one site goes to no other that came into the tab meanwhile',
  async (where) => {
    const { call, open, turnTo, isAsked, answer, effects, at, handle } = await asking(where);
    const tab = await open(at('1'));
    const taken = call('browser.act', { action: 'fill', css: 'input', value: handle });
    await isAsked();
    await turnTo(tab, at('2'));
    expect(await answer('once')).toContain('127.0.0.1');
    expect((await taken).text).toContain('not what was allowed any more');
    expect(effects()).toEqual([]);
  },
  90_000,
);

everywhere(
  '%s: a page that leads on while a password is entered takes none of it along',
  async (where) => {
    const { call, open, find, answer, effects, at, handle } = await asking(where);
    await open(at('1', '/leaving'));
    const taken = call('browser.act', { action: 'type', css: 'input', value: handle });
    await answer('once');
    await taken;
    expect((await find('Name')).text).toContain('textbox "Name"');
    expect(effects()).toEqual([]);
  },
  90_000,
);

test('a later step of a batch asks anew where the batch led to another site', async () => {
  const { call, open, answer, effects, at, handle } = await asking('own');
  await open(at('1'));
  const steps = [
    { action: 'click', text: 'Elsewhere' },
    { action: 'fill', css: 'input', value: handle },
  ];
  const taken = call('browser.batch', { steps });
  await answer('once');
  expect(await answer('decline')).toContain(
    'would give 127.0.0.2 the secret "Bank", which was asked about for 127.0.0.1',
  );
  expect((await taken).text).toContain('1 of 2 steps done');
  expect(effects()).toEqual([]);
}, 90_000);
