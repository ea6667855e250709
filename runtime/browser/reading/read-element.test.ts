import { expect, test } from 'vitest';
import { agentBrowsers, webSites } from '../browser.test-support.ts';
import { readElement } from './read-element.ts';

const form = `<form><input name="to" value="dana"><input name="copies" type="number" value="1">
  <input name="fast" type="checkbox"><input name="pin" type="password"><input name="code" autocomplete="one-time-code">
  <input name="stamp" type="hidden"><textarea name="text">Hello</textarea><button>Send</button></form>`;

test('a yes for a form is one for what it says then, whom it goes to and how much', async () => {
  const { manager } = agentBrowsers();
  const { at } = await webSites(() => form);
  await manager.open('mara', { url: at('1') });
  const { page } = await manager.tabOf('mara');
  const read = async () =>
    JSON.stringify((await readElement(page, { action: 'click', target: { css: 'button' } }, 5000))?.fields);
  const changes = async (name: string) => {
    const before = await read();
    await page.evaluate(`{ const field = document.forms[0].${name}; field.value = '2'; field.checked = true }`);
    return (await read()) !== before;
  };
  const fields = ['to', 'copies', 'fast', 'text', 'pin', 'code', 'stamp'];
  const changed: string[] = [];
  for (const name of fields) if (await changes(name)) changed.push(name);
  expect(changed).toEqual(['to', 'copies', 'fast', 'text']);
});
