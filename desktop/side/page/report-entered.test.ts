import { expect, test } from 'vitest';
import { openSideTab } from '../open-side-tab.test-support.ts';

test.each([
  ['a field', '<input autofocus>'],
  ['a rich text', '<div contenteditable>Dear Ann</div><script>document.querySelector("div").focus()</script>'],
  [
    'a component that no script sees into',
    `<x-note></x-note><script>
      const root = document.querySelector('x-note').attachShadow({ mode: 'closed' });
      root.innerHTML = '<textarea></textarea>';
      root.firstChild.focus();
    </script>`,
  ],
  [
    'an editor that takes the keys itself',
    `<canvas tabindex="0"></canvas><script>
      const page = document.querySelector('canvas');
      page.onkeydown = (event) => event.preventDefault();
      page.focus();
    </script>`,
  ],
])('a page with words in %s is the only copy, until another one is loaded', async (_, page) => {
  const { tab, press, load } = await openSideTab({ '/': page, '/next': 'Next' });
  await load('/');
  await press('PageDown');
  expect(tab.isOnlyCopy).toBe(false);
  await press('x');
  await expect.poll(() => tab.isOnlyCopy).toBe(true);
  await load('/next');
  expect(tab.isOnlyCopy).toBe(false);
});

test('words in a frame of another site count until it has sent them', async () => {
  const { tab, cdp, click, press, load } = await openSideTab({
    '/': '<iframe src="//other/comment"></iframe>',
    '/comment': '<form action="/thanks"><input style="position: fixed; inset: 0">',
    '/thanks': 'Thanks',
  });
  await load('/');
  await expect.poll(() => cdp.all().length).toBe(2);
  await expect.poll(() => tab.isOnlyCopy).toBe(false);
  await click({ x: 60, y: 60 });
  await press('x');
  await expect.poll(() => tab.isOnlyCopy).toBe(true);
  await cdp.all()[1]?.send('Runtime.evaluate', { expression: 'document.forms[0].submit()' });
  await expect.poll(() => tab.isOnlyCopy).toBe(false);
});

test.each([
  ['keeps the page', ''],
  ['loads it anew and fills it in again', '<script>onunload = () => {}</script>'],
])('words that come back with the history count again where the browser %s', async (_, script) => {
  // The browser may focus a field by itself only after the page has loaded.
  const page = `${script}<input><script>document.querySelector('input').focus()</script>`;
  const { tab, press, load, evaluate } = await openSideTab({ '/': page, '/next': 'Next' });
  await load('/');
  await press('x');
  await load('/next');
  expect(tab.isOnlyCopy).toBe(false);
  void evaluate('history.back()').catch(() => {});
  await expect.poll(() => tab.isOnlyCopy).toBe(true);
  expect(await evaluate('document.querySelector("input").value')).toBe('x');
});
