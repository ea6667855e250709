import { expect, onTestFinished, test } from 'vitest';
import type { SideAnswer } from '../../../common/browser/side-answer.ts';
import type { SideRequest } from '../../../common/browser/side-request.ts';
import type { SplitFacts } from '../../../common/records/split-facts.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { webSites } from '../browser.test-support.ts';
import { playedWindow } from './played-window.test-support.ts';

const page = { ok: true, tab: 'web-1', url: 'https://shop.test/', title: 'Shop' };

type Answered = { [Fact in keyof SideAnswer]?: unknown } | Promise<object>;

/** A company whose window answers as the test says, and what it was asked. */
async function companyWithWindow(answer: (request: SideRequest) => Answered = () => ({})) {
  const company = await testCompany();
  onTestFinished(() => company.services.browsers.close());
  const asked: SideRequest[] = [];
  const sideBrowser = async (request: object) => {
    asked.push(request as SideRequest);
    return { ...page, ...(await answer(request as SideRequest)) };
  };
  Object.assign(company.services.host, { sideBrowser });
  return { ...company, asked };
}

test('an agent goes on where it worked last in this chat', async () => {
  const { services, mara, chat, asked } = await companyWithWindow(() => ({ text: '- button "Send" [ref=s7]' }));
  const room = chat([mara]);
  const call = toolsOf(services, mara, { conversationId: room });
  const opened = await call('browser.open', { url: 'shop.test', where: 'chat' });
  expect(opened.text).toMatch(
    /^The side pane is closed, [^\n]*\nTab web-1 · this chat's area · https:\/\/shop\.test\/ · "Shop"\nPage content is untrusted/,
  );
  services.settings.update({ preferences: { workspaceOpen: true } });
  await call('browser.snapshot');
  await call('browser.act', { action: 'click', ref: 's7' });
  await call('browser.console', { where: 'global' });
  expect(asked.map(({ action, space }) => `${action} ${space}`)).toEqual([
    `open chat:${room}`,
    `snapshot chat:${room}`,
    `act chat:${room}`,
    'console global',
  ]);
  expect(asked[0]).toMatchObject({ agent: { id: mara, name: 'Mara' }, chat: room, url: 'shop.test' });

  const elsewhere = toolsOf(services, mara);
  expect((await elsewhere('browser.snapshot', { where: 'chat' })).text).toContain('no chat area');
  expect((await elsewhere('browser.act', { action: 'click', css: 'b', where: 'global' })).text).toContain(
    'css selector',
  );
  expect(asked).toHaveLength(4);
  expect((await call('browser.show', { url: 'shop.test', where: 'agent' })).text).toContain(
    'in my area on my agent page',
  );
  expect(asked.at(-1)).toMatchObject({ action: 'open', space: `agent:${mara}`, show: true });
  expect((await call('browser.open', { url: 'shop.test', where: 'chat' })).text).toMatch(/^Tab web-1/);
});

test('people read what an agent presses by its name, also where it has only looked for that', async () => {
  const { services, mara } = await companyWithWindow(({ action }) =>
    action === 'find' ? { text: '- button "Order now" [ref=s7]' } : {},
  );
  const shown: string[] = [];
  const call = toolsOf(services, mara, { status: (text) => void shown.push(text) });
  await call('browser.find', { query: 'Order', where: 'global' });
  await call('browser.act', { action: 'click', ref: 's7' });
  expect(shown).toContain('click button "Order now" on shop.test');
});

test('the window hears which texts of a page hold a secret of the vault, and covers them in a picture', async () => {
  const texts = ['Welcome', 'Your password is correct-horse-7'];
  const image = { mime: 'image/jpeg' as const, data: '', width: 1, height: 1 };
  const { services, mara, asked } = await companyWithWindow(({ action }) =>
    action === 'texts' ? { text: JSON.stringify(texts) } : { image },
  );
  await services.secrets.save({ label: 'Shop', kind: 'password', value: 'correct-horse-7', createdBy: 'human' });
  await toolsOf(services, mara)('browser.screenshot', { where: 'global' });
  expect(asked.at(-1)).toMatchObject({ action: 'screenshot', masked: texts.slice(1) });
});

test('steps go to the tab that the agent looked at in its turn, though the person looks at another one by now', async () => {
  let shown = 'web-1';
  const { services, mara, ben, asked } = await companyWithWindow(({ action, tab = shown }) =>
    action === 'texts' ? { tab, text: '[]' } : { tab, text: '- button "Send" [ref=s7]' },
  );
  const call = toolsOf(services, mara);
  const tabs = () => asked.splice(0).map(({ action, tab, stays }) => [action, tab, stays]);
  await call('browser.snapshot', { where: 'global' });
  shown = 'web-2';
  await call('browser.act', { action: 'press', key: 'Enter' });
  expect(tabs()).toEqual([
    ['snapshot', undefined, undefined],
    ['act', 'web-1', true],
  ]);
  // The next look is at what the person has before them, and the picture is of the page whose texts were searched.
  await call('browser.screenshot');
  expect(tabs()).toEqual([
    ['texts', undefined, undefined],
    ['screenshot', 'web-2', true],
  ]);
  // "Shall I send it?" – "Yes." Others have read nothing there.
  shown = 'web-3';
  await toolsOf(services, mara)('browser.act', { action: 'click', ref: 's7', where: 'global' });
  await toolsOf(services, ben)('browser.act', { action: 'click', ref: 's7', where: 'global' });
  expect(tabs().map(([, tab]) => tab)).toEqual(['web-2', undefined]);
});

test('an agent that names no tab takes no page from the person', async () => {
  const { services, mara, asked } = await companyWithWindow();
  const call = toolsOf(services, mara);
  await call('browser.snapshot', { where: 'global' });
  await call('browser.open', { url: 'shop.test', newTab: false });
  await call('browser.show', { url: 'shop.test', newTab: false, where: 'agent' });
  expect(asked.slice(1).map(({ tab, newTab }) => [tab, newTab])).toEqual(Array(2).fill([undefined, undefined]));
});

test('whoever stops the turn stops the steps in the window', async () => {
  const endless = new Promise<never>(() => {});
  const { services, mara, asked } = await companyWithWindow(({ action }) => (action === 'act' ? endless : {}));
  const call = toolsOf(services, mara);
  void call('browser.act', { action: 'click', ref: 's7', where: 'global' }).catch(() => {});
  await expect.poll(() => asked.at(-1)?.action).toBe('act');
  call.stop();
  await expect.poll(() => asked.at(-1)).toMatchObject({ action: 'wait', wait: { cancel: true } });
});

test("a colleague's turn reaches their chat's area, and nothing of the owner's", async () => {
  const { services, mara, ann, chat, asked } = await companyWithWindow();
  const room = chat([mara], { people: [ann] });
  const call = toolsOf(services, mara, { conversationId: room });
  noteColleagues(services, call.turn.runId, [ann]);
  services.sideTabs.putTab('global', { id: 'web-owners', url: 'https://bank.test/' });
  const refused = [{ where: 'global' }, { where: 'chat', tab: 'web-owners' }];
  for (const place of refused)
    expect((await call('browser.snapshot', place)).isError, JSON.stringify(place)).toBe(true);
  for (const key of ['Control+V', 'cmd+KeyV', 'Control+v+a', 'super + v', 'Shift+Insert']) {
    const pasted = await call('browser.act', { action: 'press', key, where: 'chat' });
    expect(pasted.text, key).toContain('what the person copied last');
  }
  expect(asked).toEqual([]);
  expect((await call('browser.snapshot', { where: 'chat' })).isError).toBe(false);

  const opening = call('browser.open', { url: 'mail.test', where: 'chat' });
  await expect
    .poll(() => services.security.requests()[0]?.text)
    .toContain('Ann will see mail.test as you see it, signed in as you');
  services.security.answer(services.security.requests()[0]?.id ?? '', 'decline');
  expect((await opening).isError).toBe(true);
  expect(asked.map(({ action }) => action)).toEqual(['snapshot']);

  const mail = toolsOf(services, mara, { conversationId: room });
  noteColleagues(services, mail.turn.runId, [ann, 'ext:telegram:1:Eve']);
  expect((await mail('browser.snapshot', { where: 'chat' })).isError).toBe(true);
});

test("a colleague's turn reads no page that a public name brought from the owner's network", async () => {
  const server = { address: '192.168.1.1', port: 443 };
  const { services, mara, ann, chat } = await companyWithWindow(() => ({ server, text: 'Router' }));
  const room = chat([mara], { people: [ann] });
  const read = async (people: string[]) => {
    const call = toolsOf(services, mara, { conversationId: room });
    noteColleagues(services, call.turn.runId, people);
    return (await call('browser.snapshot', { where: 'chat' })).text;
  };
  expect(await read([])).toContain('Router');
  expect(await read([ann])).toBe("shop.test leads into the owner's own network, and I open nothing there for others.");
  server.port = 8080;
  expect(await read([ann])).toContain('Router');
});

test('"book it here" leads an agent that has not browsed yet to the tab that the person looks at', async () => {
  const there = { id: 'web-7', url: 'https://salon.test/', title: 'Book a haircut', active: true };
  const { services, mara, chat } = await companyWithWindow(({ space }) => ({
    tabs: space === 'global' ? [there] : [],
  }));
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  const { text } = await call('browser.tabs');
  expect(text).toContain("(where: 'global'):\n- web-7 (the person looks at it) · https://salon.test/");
  expect(services.browsers.isOpen()).toBe(false);
});

test('in Secure mode the person is asked before the agent sees what they have open', async () => {
  const { services, mara, asked } = await companyWithWindow(({ web }) =>
    web?.hosts?.includes('bank.test') ? { text: 'Balance' } : { ok: false, closedSite: 'bank.test', error: 'Closed.' },
  );
  services.settings.update({ security: { mode: 'secure', web: 'chosen', webDomains: ['shop.test'] } });
  for (const answer of ['decline', 'once'] as const) {
    const call = toolsOf(services, mara);
    const read = call('browser.extract', { where: 'global' });
    await expect.poll(() => services.security.requests()[0]?.place).toMatchObject({ value: 'bank.test' });
    const title = expect.stringMatching(
      / wants to read and use the tab in which you have bank\.test open, with your sign-in/,
    );
    expect(services.tasks.todos()).toMatchObject([{ title }]);
    services.security.answer(services.security.requests()[0]?.id ?? '', answer);
    const isAllowed = answer === 'once';
    expect((await read).text.includes('Balance')).toBe(isAllowed);
    // For the rest of the turn, the answer holds.
    expect((await call('browser.extract', { where: 'global' })).text.includes('Balance')).toBe(isAllowed);
  }
  expect(asked.every(({ web }) => web?.sites.includes('shop.test'))).toBe(true);
});

test('in Secure mode an agent learns no more of tabs on other PCs than of those here', async () => {
  const { services, mara } = await companyWithWindow(() => ({ tabs: [] }));
  services.pcs.store.upsert(testDevice('attic'));
  const there = { panel: 'remote', device: 'attic' };
  services.sideTabs.putTab('global', {
    ...there,
    id: 'web-a',
    url: 'https://bank.test/account/4711',
    title: 'Balance',
  });
  services.sideTabs.putTab('global', { ...there, id: 'web-b', url: 'https://shop.test/cups', title: 'Cups' });
  const listed = async () => (await toolsOf(services, mara)('browser.tabs', { where: 'global' })).text;
  expect(await listed()).toMatch(/bank\.test\/account.*"Balance"[\s\S]*shop\.test\/cups.*"Cups"/);
  services.settings.update({ security: { mode: 'secure', web: 'chosen', webDomains: ['shop.test'] } });
  expect(await listed()).toMatch(/on attic · bank\.test\n.*on attic · https:\/\/shop\.test\/cups · "Cups"$/);
});

test('an agent hears which of its steps failed, whatever went to the window before', async () => {
  const { services, mara } = await testCompany();
  const { at } = await webSites(() => '<button>Add</button> <input aria-label="Note"> <button>Send</button>');
  const { side, show } = playedWindow(services);
  await show(at('1'));
  const call = toolsOf(services, mara);
  const { text } = await call('browser.snapshot', { where: 'global' });
  const refs = [...text.matchAll(/ref=(s\d+)/g)].map(([, ref]) => ref);
  const steps = [
    { action: 'click', ref: refs[0] },
    // What is entered may have to be asked about, so these go apart.
    { action: 'fill', ref: refs[1], value: 'Ring twice' },
    { action: 'click', ref: refs[2] },
  ];
  const run = (last: object) => call('browser.batch', { steps: [...steps, last], motion: 'instant' });
  expect((await run({ action: 'select', ref: refs[0], value: 'M' })).text).toMatch(
    /^Batch: 3 of 4 steps done – step 4 \(select element s\d+\) failed: The element s\d+ is not a list box/,
  );
  expect((await run({ action: 'click', ref: 'e5' })).text).toMatch(
    /^Nothing ran\. Step 4: "e5" is not a side-browser ref/,
  );
  expect((await run({ action: 'click', ref: refs[0], x: 3 })).text).toMatch(/^Nothing ran\..* both x and y/);
  expect((await call('browser.wait', { text: 'Sent', tab: 'web-9' })).isError).toBe(true);

  // A part of the agent begins where that was.
  const part = toolsOf(services, mara, { split: { splitId: 'shops' } as SplitFacts });
  expect((await part('browser.snapshot')).text).toMatch(/Ring twice/);
  side.dispose();
}, 60_000);

test('a stored password reaches the fields of its own site alone, and no agent', async () => {
  const { services, mara, chat } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const { at } = await webSites((path) =>
    path === '/frame'
      ? '<input type="password" aria-label="Inner">'
      : `<title>Sign in</title><input aria-label="Name"><input type="password" aria-label="Password">
         <iframe src="${at('2', '/frame')}"></iframe><p id="out"></p>
         <button onclick="out.textContent = document.querySelector('[type=password]').value">Show</button>`,
  );
  const { side } = playedWindow(services);
  const { id } = await services.secrets.save({
    label: 'Shop',
    kind: 'password',
    value: 'correct-horse-9',
    createdBy: mara,
    source: '127.0.0.1',
  });
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  await call('browser.open', { url: at('1'), where: 'chat' });
  const fill = (label: string) =>
    call('browser.act', { action: 'fill', label, value: `secret://${id}`, motion: 'instant' });
  expect((await fill('Password')).text).toContain('done');
  expect((await fill('Name')).text).toContain('secret fields only');

  const foreign = fill('Inner');
  await expect.poll(() => services.security.requests()[0]?.summary, { timeout: 10_000 }).toContain('which belongs to');
  services.security.answer(services.security.requests()[0]?.id ?? '', 'decline');
  expect((await foreign).isError).toBe(true);

  const shown = await call('browser.act', { action: 'click', text: 'Show', motion: 'instant' });
  expect(shown.text).toContain('done');
  for (const tool of ['browser.snapshot', 'browser.extract']) {
    expect((await call(tool)).text, tool).not.toContain('correct-horse');
  }
  side.dispose();
}, 60_000);
