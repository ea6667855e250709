import { expect, test } from 'vitest';
import { agentBrowsers, ownBrowser, webSites } from '../browser.test-support.ts';
import type { BrowserStep } from './browser-step.ts';

const mara = ownBrowser('mara');

/** One field of each kind, in a form that the browser keeps back while one of them is wrong. */
const page = `<form action="/sent">
  <input id="text" required maxlength="5" aria-label="Name"> <textarea id="note"></textarea>
  <input id="date" type="date" min="1900-01-01" value="2001-01-01"> <input id="time" type="time">
  <input id="moment" type="datetime-local"> <input id="month" type="month"> <input id="week" type="week">
  <input id="number" type="number" step="any"> <input id="range" type="range" max="50" step="5"> <input id="color" type="color">
  <select id="from"><option value="1">January</option><option value="2">February</option></select>
  <select id="hour"><option value="0">1</option><option value="1">2</option></select>
  <select id="town"><option value="IL">Springfield</option><option value="MA">Springfield</option></select>
  <input id="fixed" type="date" value="2001-01-01" onchange="this.value = '2001-01-01'">
  <input id="day" placeholder="DD/MM/YYYY"
    oninput="this.value = this.value.replace(/\\D/g, '').replace(/^(..)(..)(.*)/, '$1/$2/$3')">
  <button>Send</button></form>`;

type Case = [action: 'fill' | 'type' | 'select', id: string, value: string, held: string, failure?: string];

const cases: Case[] = [
  ['fill', 'text', 'Zoë', 'Zoë'],
  ['fill', 'text', 'Annabel', 'Annab', 'only the first 5 of 7 characters'],
  ['fill', 'note', 'One\ntwo', 'One\ntwo'],
  ['fill', 'date', '1984-04-03', '1984-04-03'],
  ['type', 'date', '2027-03-12', '2027-03-12'],
  ['fill', 'date', '12.05.1977', '2027-03-12', 'It takes year-month-day, as 2027-03-31 from 1900-01-01.'],
  ['type', 'date', '3 April 1984', '2027-03-12', 'did not take the value "3 April 1984"'],
  ['type', 'time', '14:30', '14:30'],
  ['fill', 'moment', '2027-03-31T14:30', '2027-03-31T14:30'],
  ['type', 'month', '2027-03', '2027-03'],
  ['fill', 'week', '2027-W13', '2027-W13'],
  ['fill', 'number', '1.234,5', '1234.5'],
  ['type', 'number', '12.5', '12.5'],
  ['type', 'number', '3', '3'],
  ['type', 'number', '12.5', '12.5'],
  ['fill', 'number', '01067', '01067'],
  ['fill', 'number', '123456789012345678', '123456789012345678'],
  ['type', 'number', '12.5', '12.5'],
  ['fill', 'number', '1,250', '12.5', '"1,250" may be 1250 or 1,25 – nothing was entered.'],
  ['fill', 'number', 'two', '12.5', 'did not take the value "two"'],
  ['fill', 'range', '35', '35'],
  ['fill', 'range', '70', '35', 'It takes a number, as 1234.5 up to 50 in steps of 5.'],
  ['fill', 'color', '#1E90FF', '#1e90ff'],
  ['select', 'from', 'february', '2'],
  ['select', 'hour', '1', '0'],
  ['select', 'town', 'Springfield', 'IL', 'Several options match "Springfield": I choose one of "IL", "MA".'],
  ['select', 'town', 'MA', 'MA'],
  ['fill', 'town', 'MA', 'MA', 'use select'],
  ['fill', 'day', '12.03.2027', '12/03/2027'],
  ['fill', 'day', '2027-03-12', '20/27/0312', 'The page made "20/27/0312" of this date'],
  ['fill', 'fixed', '2027-03-12', '2001-01-01', 'something else there instead'],
];

test.each(['en-US', 'de-DE', 'ar-EG'])(
  'each field of a page in %s holds what an agent gave it, or the step says why not',
  async (locale) => {
    const { manager } = agentBrowsers();
    const { at } = await webSites(() => `<html lang="${locale}">${page}`);
    await manager.open(mara, { url: at('1') });
    const { page: tab } = await manager.tabOf(mara);
    const devtools = await tab.context().newCDPSession(tab);
    await devtools.send('Emulation.setLocaleOverride', { locale });
    expect(await tab.evaluate('Intl.NumberFormat().resolvedOptions().locale')).toBe(locale);
    const run = async (steps: BrowserStep[]) => manager.batch(mara, { steps, motion: 'instant' });
    for (const [action, id, value, held, failure] of cases) {
      const done = await run([{ action, value, target: { css: `#${id}` } }]);
      const found = { failure: done.failure, held: await tab.locator(`#${id}`).inputValue() };
      const expected = failure && expect.stringContaining(failure);
      expect({ action, id, value, ...found }).toEqual({ action, id, value, held, failure: expected });
    }
  },
  120_000,
);

test('a batch ends at the form that the browser keeps back', async () => {
  const { manager } = agentBrowsers();
  const { at, hits } = await webSites(() => page);
  await manager.open(mara, { url: at('1') });
  const fill = (value: string) => ({ action: 'fill', target: { css: '#text' }, value }) as const;
  const send = { action: 'click', target: { role: 'button', name: 'Send' } } as const;
  const enter = { action: 'press', target: { css: '#text' }, key: 'Enter' } as const;
  for (const press of [send, enter]) {
    const { done, failure } = await manager.batch(mara, { steps: [fill(''), press], motion: 'instant' });
    expect({ done, failure }).toEqual({
      done: 1,
      failure: expect.stringContaining('The form was not sent – "Name": '),
    });
  }
  expect(hits.some((hit) => hit.includes('/sent'))).toBe(false);
  expect(await manager.batch(mara, { steps: [fill('Ann'), send], motion: 'instant' })).toMatchObject({ done: 2 });
  await expect.poll(() => hits.some((hit) => hit.includes('/sent'))).toBe(true);
}, 60_000);

/** Their buttons send by script, and the second quotes what stands in its field. */
const scripted = `<form><textarea id="note" required></textarea> <button type="button" onclick="
    sent = note.value; note.value = ''; note.focus(); this.form.checkValidity()">Post</button></form>
  <form action="/sent"><input id="code" type="password" value="hunter2-horse"> <button onclick="
    code.setCustomValidity('Too weak: ' + code.value)">Sign up</button></form>`;

test('a text that the page has sent by itself counts as sent, and what keeps a form back tells no password', async () => {
  const { manager } = agentBrowsers();
  const { at } = await webSites(() => scripted);
  await manager.open(mara, { url: at('1') });
  const press = (name: string) => ({ action: 'click', target: { role: 'button', name } }) as const;
  const note = { action: 'fill', target: { css: '#note' }, value: 'Hello' } as const;
  expect(await manager.batch(mara, { steps: [note, press('Post')], motion: 'instant' })).toMatchObject({ done: 2 });
  const { failure } = await manager.batch(mara, { steps: [press('Sign up')], motion: 'instant' });
  expect(failure).toContain('The form was not sent – "password": Too weak: ');
  expect(failure).not.toContain('horse');
}, 60_000);
