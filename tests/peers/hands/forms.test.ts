import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { MaskedText } from '../../../common/portion.ts';
import { secretFieldPattern } from '../../../common/secrets/secret-field-labels.ts';
import { decodePng } from '../../../machine/png/png-codec.ts';
import { ElementRefs } from '../../../runtime/computer/elements/element-refs.ts';
import { renderTree } from '../../../runtime/computer/elements/render-tree.ts';
import { playHands } from './play-hands.ts';

const typed = 'Grüße, 日本 → € 😀 "100%sure"';

test('a form is filled in as a person would, and its password is neither read nor pictured', async () => {
  const { start, hands, windowOf, element, act, quiet } = await playHands();
  const form = start('zenity', '--forms', '--title=Order', '--text=Order', '--add-entry=Name', '--add-password=Code');
  let said = '';
  form.stdout?.on('data', (chunk) => (said += chunk));
  const window = await windowOf('Order');
  await quiet();

  const name = await element(window, ({ role, secret }) => role === 'edit' && !secret);
  await act(window, name, 'click');
  await hands.call('type', { text: 'Nobody' });
  await act(window, name, 'right_click');
  await act(window, await element(window, (node) => node.name === 'Select All'), 'click');
  await hands.call('type', { text: typed });
  const secret = await element(window, (node) => node.secret === true);
  await act(window, secret, 'click');
  await hands.call('type', { text: 'hunter2' });

  const { nodes } = await hands.call('tree', {});
  const { text } = renderTree(nodes, window, new ElementRefs(), (text) => text as MaskedText);
  expect(text).toContain(`= "${typed.replaceAll('"', '\\"')}"`);
  expect(text).toContain('= •••• (password field)');
  expect(JSON.stringify(nodes)).not.toMatch(/hunter2|●|•/);

  const shot = await hands.call('screenshot', { maxEdge: 500, secretLabel: secretFieldPattern.source });
  const picture = await decodePng(Buffer.from(shot.data, 'base64'));
  const [x = 0, y = 0, width = 0, height = 0] = secret.rect ?? [];
  const at = Math.floor((y + height / 2) / 2) * 500 + Math.floor((x + width / 2) / 2);
  expect([shot.srcWidth, shot.width, picture?.pixels.subarray(at * 3, at * 3 + 3)]).toEqual([
    1000,
    500,
    Buffer.alloc(3),
  ]);

  const ok = await element(window, (node) => node.name === 'OK');
  for (const fold of ['expand', 'collapse'] as const) await expect(act(window, ok, fold)).rejects.toThrow('not fold');
  expect(form.exitCode).toBeNull();
  await act(window, ok, 'invoke', { expect: { gone: true } });
  await expect.poll(() => said).toBe(`${typed}|hunter2\n`);
});

test('a choice of a drop-down is set by its name, and not where two are called so', async () => {
  const { start, windowOf, element, act, quiet } = await playHands();
  start('zenity', '--forms', '--title=Order', '--text=Order', '--add-combo=For', '--combo-values=Ida|Ben|Eve|Ben');
  const window = await windowOf('Order');
  await quiet();
  const list = () => element(window, ({ role }) => role === 'combobox');
  await act(window, await list(), 'select', { value: 'Eve' });
  await expect.poll(async () => (await list()).value).toBe('Eve');
  await expect(act(window, await list(), 'select', { value: 'Ben' })).rejects.toThrow('2 choices called "Ben"');
  expect((await list()).value).toBe('Eve');
});

test('shortcuts work on keyboards without Latin letters', async () => {
  const { start, run, hands, windowOf, element, quiet } = await playHands();
  start('zenity', '--entry', '--title=Letter', '--text=Write');
  const window = await windowOf('Letter');
  await quiet();
  const [control, shift, a, z] = [17, 16, 65, 90];
  for (const layout of ['ru', 'gr', 'il', 'us,ru']) {
    await run('setxkbmap', layout);
    await hands.call('key', { vks: [control, a] });
    await hands.call('type', { text: `Привет ${layout}` });
    expect((await element(window, ({ role }) => role === 'edit')).value).toBe(`Привет ${layout}`);
  }
  await run('setxkbmap', 'ru');
  await hands.call('key', { vks: [control, a] });
  await hands.call('key', { vks: [shift, z] });
  expect((await element(window, ({ role }) => role === 'edit')).value).toBe('Z');
});

test('a window that comes to the front while an agent types gets none of it', async () => {
  const { start, hands, windowOf, element, quiet } = await playHands();
  for (const title of ['Letter', 'Chat']) start('zenity', '--entry', `--title=${title}`, '--text=Write');
  const [letter, chat] = [await windowOf('Letter'), await windowOf('Chat')];
  await quiet();
  await hands.call('focus_window', { hwnd: letter });
  const typing = hands.call('type', { text: 'x'.repeat(3000), target: letter }, { inputMs: 30_000 });
  const ended = expect(typing).rejects.toThrow('Another window has the keyboard now');
  const isField = ({ role }: { role: string }) => role === 'edit';
  await pause(300);
  await hands.call('focus_window', { hwnd: chat });
  await ended;
  expect((await element(letter, isField)).value).toMatch(/^x+$/);
  expect((await element(chat, isField)).value || '').toBe('');
  await expect(hands.call('key', { vks: [13], target: letter })).rejects.toThrow('Another window has the keyboard now');
});
