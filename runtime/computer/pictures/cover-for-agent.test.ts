import { expect, test } from 'vitest';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { elements, screen, window } from '../played-screen.test-support.ts';

const value = 'hunter2-hunter2';

/** A white desktop with two windows, of which the right one, a bank's, got the password. */
async function bankBeside(mime: 'image/png' | 'image/jpeg' = 'image/png') {
  const field: Partial<UiNode> = { role: 'edit', name: 'PIN', secret: true, focused: true, patterns: ['value'] };
  const played = await screen('bank', elements(field), { mode: 'trust' });
  const { services, state, helper, call } = played;
  state.windows = [window('bank', { rect: [400, 0, 400, 400] }), window('gedit', { hwnd: 8, foreground: false })];
  helper.answers.screenshot = await white(mime);
  await services.secrets.save({ id: 'login', label: 'Bank', kind: 'password', value });
  await call('computer.type', { text: 'secret://login' });
  return { ...played, look: () => look(call) };
}

async function white(mime: 'image/png' | 'image/jpeg') {
  const picture = { width: 400, height: 200, channels: 3, pixels: Buffer.alloc(400 * 200 * 3, 255) };
  const data = (await encodePng(picture)).toString('base64');
  return { data, mime, width: 400, height: 200, x: 0, y: 0, srcWidth: 800 };
}

/** What of the screen is black for the agent, by points of the screen. */
async function look(call: Awaited<ReturnType<typeof screen>>['call']) {
  const { content, text } = await call('computer.screenshot');
  const [image] = content;
  const picture = image?.type === 'image' ? await decodePng(Buffer.from(image.dataBase64, 'base64')) : undefined;
  const isBlack = (x: number, y: number) => picture?.pixels[((y / 2) * 400 + x / 2) * 3] === 0;
  return { text, isBlack };
}

test('a password that a program repeats as plain text is black in the picture, and nothing else is', async () => {
  const { state, look, services } = await bankBeside();
  expect((await look()).text).not.toContain('Black');
  state.nodes = elements({ name: 'Hello' }, { role: 'text', name: `Your PIN is ${value}`, rect: [500, 100, 100, 20] });
  const { text, isBlack } = await look();
  expect(text).toContain('Black: a stored value stands there');
  expect([isBlack(502, 102), isBlack(598, 118)]).toEqual([true, true]);
  expect([isBlack(490, 110), isBlack(610, 110), isBlack(550, 130), isBlack(4, 4)]).toEqual([
    false,
    false,
    false,
    false,
  ]);
  const seen = await callMethod(services, 'computer.preview', {}, callers.agent('1.1.5'));
  const whole = await callMethod(services, 'computer.preview', {}, callers.window);
  expect(seen.dataUrl).not.toBe(whole.dataUrl);
});

test('a window that got a password and cannot be read any more is black as a whole', async () => {
  const { helper, look } = await bankBeside();
  helper.answers.tree = () => Promise.reject(new Error('It describes nothing.'));
  const { isBlack } = await look();
  expect([isBlack(402, 2), isBlack(798, 398), isBlack(396, 200)]).toEqual([true, true, false]);
});

test('where a picture cannot be covered in part, there is none', async () => {
  const { state, helper, look } = await bankBeside('image/jpeg');
  helper.answers.screenshot = { ...(helper.answers.screenshot as object), data: '/9j/4AAQ' } as never;
  expect((await look()).text).toContain('Screenshot 400×200');
  state.nodes = elements({ role: 'text', name: value, rect: [500, 100, 100, 20] });
  expect((await look()).text).toContain('so no picture was taken');
});

test('a yes to a picture of the screen shows the windows that it named, not those that came meanwhile nor ours', async () => {
  const { services, state, helper, call } = await screen('gedit', elements(), { mode: 'secure', computer: 'ask' });
  helper.answers.screenshot = await white('image/png');
  const ours = window('chromium', { hwnd: 8, title: 'Chats', rect: [400, 0, 400, 400], foreground: false, app: true });
  state.windows = [window('gedit'), ours];
  const looked = look(call);
  await expect.poll(() => services.security.requests()[0]?.text).toBe('In: Window "Letter" of gedit');
  state.windows = [window('mail', { hwnd: 9, rect: [100, 100, 100, 100] }), window('gedit'), ours];
  services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
  const { text, isBlack } = await looked;
  expect(text).toContain('Black: what is not open to me (Tamsel, mail)');
  expect([isBlack(50, 50), isBlack(150, 150), isBlack(300, 300), isBlack(600, 200)]).toEqual([
    false,
    true,
    false,
    true,
  ]);
});
