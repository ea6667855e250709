import { expect, test } from 'vitest';
import { asObject } from '../../../common/json.ts';
import { webSites } from '../../../runtime/browser/browser.test-support.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';
import { realTabs } from '../../side/real-tabs.test-support.ts';
import { readIcon } from '../page/open-page.ts';
import { fillLogin } from './fill-login.ts';

const icon = '<svg xmlns="http://www.w3.org/2000/svg"/>';
const form = '<form><input name=search><input id=mail type=email><input id=secret type=password></form>';
const unseen = '<input id=trap name=login style="width:0;height:0;padding:0;border:0">';
const pages: Record<string, string> = {
  '/login': `<input id=q><main>${form}</main>`,
  '/trap': form.replace('<input id=secret', `${unseen}<input id=secret`),
  '/password': '<input type=password id=secret>',
  // These want the password to be read by whoever looks on, or by another field.
  '/reveal': `${form}<script>secret.onfocus = () => (secret.type = 'text')</script>`,
  '/steal': `${form}<textarea id=note></textarea><script>secret.onfocus = () => note.focus()</script>`,
  '/none': '<p>Hello</p><input type=password disabled>',
};

test('a login is typed where the person would type it, and nowhere else', async () => {
  const { at } = await webSites((path) =>
    path === '/icon.svg' ? { headers: { 'content-type': 'image/svg+xml' }, body: icon } : (pages[path] ?? ''),
  );
  const tab = await realTabs().open(at('1', '/login'));
  const values = { username: 'ann@example.com', password: 'p"w\\</script>' };
  let answer = async () => values as object;
  const rpc = { call: () => answer() } as unknown as RuntimeClient;
  const fill = () => fillLogin({ login: 'sec_1', url: at('1', '/') }, tab, rpc);
  const shown = async () => {
    const expression = `[...document.querySelectorAll('input, textarea')].map(({ value }) => value).join('|')`;
    return asObject((await tab.devtools.call('Runtime.evaluate', { expression })).result).value;
  };

  await fill();
  expect(await shown()).toBe(`||${values.username}|${values.password}`);
  await tab.load(at('1', '/password'));
  await fill();
  expect(await shown()).toBe(values.password);

  await tab.load(at('1', '/trap'));
  await fill();
  expect(await shown()).toBe(`|${values.username}||${values.password}`);

  for (const path of ['/reveal', '/steal']) {
    await tab.load(at('1', path));
    await fill();
    expect(await shown(), path).toMatch(/^\|ann@example\.com\|\|?$/);
  }
  await tab.load(at('1', '/none'));
  await expect(fill()).rejects.toThrow('No login field on this page.');

  await tab.load(at('1', '/login'));
  answer = async () => {
    await tab.load(at('2', '/login'));
    return values;
  };
  await expect(fill()).rejects.toThrow('The page changed before the login was filled.');
  expect(await shown()).toBe('|||');
  answer = async () => values;
  await expect(fill(), 'the page moved on before the choice').rejects.toThrow('The page changed');
  expect(await shown()).toBe('|||');
  await tab.load(at('1', '/login'));
  answer = () => Promise.reject(new Error('The vault is closed.'));
  await expect(fill()).rejects.toThrow('The login could not be read.');

  expect(await readIcon(tab.devtools, [at('2', '/login'), at('2', '/icon.svg')])).toBe(
    `data:image/svg+xml;base64,${Buffer.from(icon).toString('base64')}`,
  );
});
