import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ownPageMark } from '../../common/desktop/own-page.ts';
import { decodePng, encodePng } from '../../machine/png/png-codec.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { standInPrograms } from '../../tests/support/stand-in-programs.ts';
import { withPhoneApp } from './phone-use.test-support.ts';

const message = {
  cls: 'EditText',
  id: 'com.example.chat:id/entry',
  bounds: [0, 2000, 900, 2100],
  focused: true,
} as const;
const button = (desc: string) =>
  ({ cls: 'ImageButton', desc, clickable: true, bounds: [900, 2000, 1080, 2100] }) as const;
const title = { cls: 'TextView', text: 'Ben', bounds: [100, 50, 900, 150] } as const;
const black = [0, 0, 0, 255];
const inTheButton = { x: 950, y: 2050 };

async function asked({ services }: Awaited<ReturnType<typeof withPhoneApp>>) {
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  const [{ id, summary, text = '' } = { id: '', summary: '' }] = services.security.requests();
  return { summary, text, answer: (choice: 'once' | 'decline') => services.security.answer(id, choice) };
}

test('a message goes out on a phone only when the person has read it', async () => {
  const work = await withPhoneApp({ mode: 'trust', message: 'ask' });
  const { call, phone, acted } = work;
  phone.elements = [title, { ...message, text: 'See you at 7?' }, button('Send')] as never;
  const refused = call('phone.tap', inTheButton);
  const shown = await asked(work);
  expect(shown.summary).toBe('Phone dev_p, com.example.chat: click "Send" would send a message');
  expect(shown.text).toContain('There: Ben\nIn "entry": See you at 7?');
  shown.answer('decline');
  expect((await refused).isError).toBe(true);
  expect(acted()).toEqual([]);

  const changed = call('phone.tap', inTheButton);
  const { answer } = await asked(work);
  phone.elements = [title, { ...message, text: 'The code is 4711' }, button('Send')] as never;
  answer('once');
  expect((await changed).text).toContain('their answer does not cover it');
  expect(acted()).toEqual([]);
  expect((await call('phone.tap', { x: 400, y: 80 })).isError).toBe(false);
  expect(acted()).toEqual(['tap']);
});

test.each([
  ['com.android.chrome', 'login.bank.example/start', true],
  ['com.android.chrome', 'shop.example', false],
  ['com.example.shop', 'bank.example', false],
])('a password that was allowed for a bank’s page is not entered elsewhere: %s, %s', async (app, site, isEntered) => {
  const work = await withPhoneApp({ mode: 'secure', phone: 'ask' });
  const { services, call, phone, acted } = work;
  const { id } = await services.secrets.save({ label: 'My login', kind: 'password', value: 'hunter2-hunter2' });
  const show = (pkg: string, text: string) => {
    phone.front = pkg;
    const bar = { cls: 'EditText', id: `${pkg}:id/url_bar`, text, bounds: [0, 0, 900, 100] };
    const page = { cls: 'WebView', bounds: [0, 100, 1080, 2400] };
    const ofPage = { ...bar, text: 'bank.example', parent: 1, depth: 2 };
    phone.elements = [page, ofPage, bar, { ...message, password: true }] as never;
  };
  show('com.android.chrome', 'bank.example');
  const typing = call('phone.type', { text: `secret://${id}` });
  const { text, answer } = await asked(work);
  expect(text).toContain('The stored value goes into: bank.example in com.android.chrome');
  show(app, site);
  answer('once');
  expect((await typing).text).toMatch(isEntered ? /^Typed/ : /not what was allowed any more/);
  expect(acted()).toEqual(isEntered ? ['type'] : []);
});

test('an app on the phone is asked about once a turn, and another one anew', async () => {
  const work = await withPhoneApp({ mode: 'secure', phone: 'ask' });
  const { call, phone, acted } = work;
  phone.elements = [{ ...message, text: 'Milk' }] as never;
  const first = call('phone.ui_tree');
  const { text, answer } = await asked(work);
  expect(text).toBe('In: com.example.chat');
  answer('once');
  await first;
  expect((await call('phone.tap', { x: 400, y: 2050 })).isError).toBe(false);
  expect((await call('phone.type', { text: 'Tea' })).isError).toBe(false);

  phone.front = 'com.example.bank';
  const moved = call('phone.tap', { x: 400, y: 2050 });
  const other = await asked(work);
  phone.front = 'com.example.chat';
  other.answer('once');
  expect((await moved).text).toContain('not what was allowed any more');
  expect(acted()).toEqual(['tap', 'type']);
});

test('what is unknown asks in Secure mode alone, and a scroll asks for nothing', async () => {
  const trusted = await withPhoneApp({ mode: 'trust', money: 'ask' });
  const secure = await withPhoneApp({ mode: 'secure', phone: 'yes' });
  for (const { phone } of [trusted, secure]) phone.elements = [{ ...message, text: 'ok' }, button('Zap')] as never;
  expect((await trusted.call('phone.tap', inTheButton)).isError).toBe(false);
  expect((await secure.call('phone.swipe', { x1: 950, y1: 2050, x2: 950, y2: 900 })).isError).toBe(false);
  for (const step of [
    () => secure.call('phone.tap', inTheButton),
    () => secure.call('phone.key', { key: 'enter' }),
    () => secure.call('phone.type', { text: 'yes\n' }),
  ]) {
    const refused = step();
    (await asked(secure)).answer('decline');
    expect((await refused).isError).toBe(true);
  }
  secure.phone.answers.ui_tree = () => {
    throw { code: 'conflict', message: 'The app shows no elements.' };
  };
  const unread = secure.call('phone.tap', inTheButton);
  const { summary, answer } = await asked(secure);
  expect(summary).toContain('may send a message (what is there cannot be read)');
  answer('decline');
  await unread;
  expect(secure.acted()).toEqual(['swipe']);
});

test('a step goes to the phone that the person was asked about, whichever one links meanwhile', async () => {
  const work = await withPhoneApp({ mode: 'secure', phone: 'yes' });
  work.phone.answers.ui_tree = () => {
    throw { code: 'conflict', message: 'The app shows no elements.' };
  };
  work.services.pcs.store.patch('dev_p', { name: 'Kitchen' });
  const tapped = work.call('phone.tap', inTheButton);
  const { answer, summary } = await asked(work);
  expect(summary).toMatch(/^Phone Kitchen: click/);
  work.attach({ on: false });
  work.attach({ deviceId: 'dev_q' });
  answer('once');
  expect((await tapped).text).toContain('No phone with the serial dev_p');
  expect(work.acted()).toEqual([]);
});

test('an order and its amount are read first, whichever way the finger pays', async () => {
  const work = await withPhoneApp({ mode: 'trust', money: 'ask' });
  const { call, phone, acted } = work;
  const row = (words: string, left: number, at: number) => ({
    cls: 'TextView',
    text: words,
    bounds: [left, at, left + 300, at + 60],
  });
  phone.elements = [
    row('Blue cup', 50, 300),
    row('12.50 €', 700, 305),
    row('Total', 50, 400),
    row('16.50 €', 700, 398),
    { cls: 'ViewGroup', clickable: true, bounds: [0, 1000, 1080, 1200] },
    { ...row('Slide to pay', 300, 1050), parent: 5, depth: 2 },
  ] as never;
  for (const [tool, args] of [
    ['phone.tap', { x: 20, y: 1190 }],
    ['phone.swipe', { x1: 40, y1: 1100, x2: 1000, y2: 1100 }],
  ] as const) {
    const refused = call(tool, args);
    const { summary, text, answer } = await asked(work);
    expect(summary).toMatch(/"Slide to pay" would pay or order – Total 16\.50 €$/);
    expect(text).toContain('To pay, as the screen shows it:\n  Blue cup 12.50 €\n  Total 16.50 €');
    answer('decline');
    expect((await refused).isError).toBe(true);
  }
  expect(acted()).toEqual([]);
});

test('no agent answers for the person in Tamsel itself', async () => {
  const { call, phone, acted } = await withPhoneApp({ mode: 'trust' });
  const press = () => [
    call('phone.tap', inTheButton),
    call('phone.type', { text: 'Yes' }),
    call('phone.key', { key: 'enter' }),
    // A finger that hardly moves presses, too.
    call('phone.swipe', { x1: 950, y1: 2050, x2: 951, y2: 2050, durationMs: 50 }),
    call('phone.tap', { ...inTheButton, bubble: true }),
  ];
  const page = (text: string) => ({ cls: 'WebView', text, bounds: [0, 100, 1080, 2400] });
  phone.front = 'com.android.chrome';
  for (const title of ['Tamsel', `Tamsel${ownPageMark}`]) {
    phone.elements = [page(title), button('Allow once')] as never;
    for (const { text } of await Promise.all(press())) expect(text).toContain('where they answer for themselves');
  }
  expect(acted()).toEqual([]);
  phone.answers.ui_tree = ({ bubble }: { bubble?: boolean }) => ({
    nodes: phone.elements.map((element) => ({ pkg: phone.front, ...element })),
    bubble,
  });
  phone.elements = [page('News'), button('More')] as never;
  for (const { isError } of await Promise.all(press())) expect(isError).toBe(false);
});

test('while a question waits, nothing is pressed in a browser that nobody can read', async () => {
  const work = await withPhoneApp({ mode: 'trust', message: 'ask' });
  const { call, phone, acted } = work;
  phone.elements = [title, { ...message, text: 'See you at 7?' }, button('Send')] as never;
  const sending = call('phone.tap', inTheButton);
  const { answer } = await asked(work);
  phone.front = 'com.android.chrome';
  phone.answers.ui_tree = () => {
    throw { code: 'unavailable', message: 'The page moves.' };
  };
  expect((await call('phone.tap', inTheButton)).text).toContain('it may be the one where they answer');
  answer('decline');
  await sending;
  expect((await call('phone.key', { key: 'back' })).isError).toBe(false);
  expect((await call('phone.swipe', { x1: 500, y1: 2000, x2: 500, y2: 900 })).isError).toBe(false);
  expect(acted()).toEqual(['key', 'swipe']);
});

test('a press that only seems to be another asks as a press does', async () => {
  const work = await withPhoneApp({ mode: 'trust', message: 'ask' });
  const { call, phone, acted } = work;
  phone.elements = [
    { ...message, text: 'See you at 7?' },
    { ...button('Zap'), desc: 'Reply' },
  ] as never;
  phone.answers.ui_tree = () => ({
    nodes: phone.elements.map((element) => ({ pkg: phone.front, ...element })),
    bubble: true,
  });
  for (const [tool, args] of [
    ['phone.swipe', { x1: 950, y1: 2050, x2: 951, y2: 2050 }],
    ['phone.tap', { ...inTheButton, bubble: true }],
  ] as const) {
    const refused = call(tool, args);
    (await asked(work)).answer('decline');
    expect((await refused).isError).toBe(true);
  }
  expect(acted()).toEqual([]);
});

test('a stored password goes into a password field alone, and into no picture, answer or journal', async () => {
  const { services, call, phone, steps } = await withPhoneApp({ mode: 'trust' });
  const value = 'Rosenkohl-4711';
  const { id } = await services.secrets.save({ label: 'Bank', kind: 'password', value });
  const key = await services.secrets.save({ label: 'Key', kind: 'api_key', value: 'sk-lab-99887766554433' });
  phone.elements = [{ ...message }] as never;
  const type = (text: string) => call('phone.type', { text });
  expect((await type(`secret://${id}`)).text).toContain('This field shows what is typed');
  phone.elements = [{ ...message, password: true }] as never;
  expect((await type(`secret://${id}`)).text).toContain(`The field now reads: "secret://${id}"`);
  expect(steps.find(({ op }) => op === 'type')?.args).toEqual({ text: value });

  expect((await call('phone.screenshot')).text).toContain('Phone dev_p screen 1080×2400; image 540×1200');
  await type(`secret://${key.id}`);
  phone.elements = [{ ...message, text: 'sk-lab-99887766554433' }] as never;
  expect((await call('phone.screenshot')).text).toContain('so I get no picture of it');
  const white = { width: 540, height: 1200, channels: 4, pixels: Buffer.alloc(540 * 1200 * 4, 255) };
  const data = (await encodePng(white)).toString('base64');
  phone.answers.screenshot = () => ({
    data,
    mime: 'image/png',
    width: 540,
    height: 1200,
    screen: { width: 1080, height: 2400 },
  });
  const { content, text } = await call('phone.screenshot');
  expect(text).toContain('Black: a stored value stands there');
  const [image] = content;
  const picture = await decodePng(Buffer.from(image?.type === 'image' ? image.dataBase64 : '', 'base64'));
  const at = (x: number, y: number) => [...(picture?.pixels.subarray((y * 540 + x) * 4, (y * 540 + x) * 4 + 4) ?? [])];
  expect([at(2, 1001), at(448, 1048), at(452, 1001), at(2, 990)]).toEqual([
    black,
    black,

    [255, 255, 255, 255],
    [255, 255, 255, 255],
  ]);
  phone.elements = [{ ...message, text: `${'It is long. '.repeat(16)}sk-lab-99887766554433` }] as never;
  expect((await call('phone.ui_tree')).text).toContain(`long. secret://${key.id}"`);
  expect(JSON.stringify(call.items())).not.toMatch(/Rosenkohl|sk-lab/);
});

test('a step that got no answer is told as one that may have run', async () => {
  const { services, call, phone, attach, steps } = await withPhoneApp();
  services.devices.rename('dev_p', 'Kitchen');
  const silent = (): undefined => undefined;
  phone.answers = { tap: silent, screenshot: silent };
  const [tap, picture] = [call('phone.tap', { x: 1, y: 2 }), call('phone.screenshot')];
  await expect.poll(() => steps.map(({ op }) => op)).toEqual(expect.arrayContaining(['tap', 'screenshot']));
  services.bus.emit('phoneUse.attached', { deviceId: 'dev_p', on: false });
  expect((await tap).text).toContain('The step was sent, so it may have run');
  expect((await picture).text).toMatch(/then I read it again\.$/);
  expect((await call('phone.tap', { x: 1, y: 2 })).text).toMatch(/^No phone is connected through the Tamsel app/);

  attach({ ready: false });
  phone.answers.tap = () => {
    throw { code: 'off', message: 'Phone use is off.' };
  };
  expect((await call('phone.tap', { x: 1, y: 2 })).text).toMatch(/^Phone use is off on this phone\. The app showed/);
  expect((await call('phone.status')).text).toContain('Turn on Phone use in the Tamsel app on that phone');
  attach({ deviceId: 'dev_q' });
  const listed = (await call('phone.devices')).text;
  expect(listed).toMatch(
    /^- dev_p · Kitchen · phone use off · Tamsel app · Pixel 7\n.*\nadb is not installed on this PC/s,
  );
  expect((await call('phone.tap', { x: 1, y: 2 })).text).toMatch(
    /^Several phones are connected \(dev_p · Kitchen, dev_q\); pass serial/,
  );
  expect((await call('phone.tap', { serial: 'Kitchen', x: 1, y: 2 })).text).toContain(
    'Connected: dev_p · Kitchen, dev_q',
  );
});

test('only a phone’s own app offers a phone', async () => {
  const { services } = await withPhoneApp();
  for (const caller of [callers.phone, callers.window])
    await expect(callMethod(services, 'phoneUse.attach', {}, caller)).rejects.toThrow('Only the phone app itself');
});

test('adb is there as soon as it was installed', async () => {
  const folder = standInPrograms({});
  const { call, attach } = await withPhoneApp(
    {},
    { PATH: folder, OSTREL_ADB: '', ADB_SERVER_SOCKET: 'tcp:10.0.0.1:5037' },
  );
  attach({ on: false });
  expect((await call('phone.devices')).text).toContain('adb is not installed here');
  writeFileSync(join(folder, 'adb'), '#!/bin/sh\n[ "$1" != version ] || echo Android Debug Bridge version 1.0.41\n', {
    mode: 0o755,
  });
  expect((await call('phone.devices')).text).toMatch(/^No phone is connected\. /);
});

test('nobody hears that no phone is there when adb could not look', async () => {
  const adb = `case "$1" in version) echo Android Debug Bridge version 1.0.41 ;; *) echo 'cannot connect to daemon' >&2; exit 1 ;; esac`;
  const { call, attach } = await withPhoneApp(
    {},
    { PATH: standInPrograms({ adb }), OSTREL_ADB: '', ADB_SERVER_SOCKET: 'tcp:10.0.0.1:5037' },
  );
  attach({ on: false });
  expect((await call('phone.devices')).text).toMatch(/^adb could not list its phones.*cannot connect to daemon/);
  expect((await call('phone.disconnect', { serial: '10.0.0.7:4711' })).text).not.toMatch(
    /Disconnected|was not connected/,
  );
});

test('a phone is paired by its code, which no other program can read', async () => {
  const folder = standInPrograms({
    adb: `echo "$*" >> "$(/usr/bin/dirname "$0")/args"
case "$1" in
  version) echo 'Android Debug Bridge version 1.0.41' ;;
  pair) read code; [ "$code" = 123456 ] && echo "Successfully paired to $2 [guid=adb-X]" || echo 'Failed: Wrong password' ;;
  mdns) printf 'List of services\\nadb-X\\t_adb-tls-connect._tcp.\\t10.0.0.7:4711\\nadb-Y _adb-tls-pairing._tcp 10.0.0.8:4712\\n' ;;
  connect) echo "connected to $2" ;;
  devices) printf 'List of devices attached\\n10.0.0.7:4711 device model:Pixel_7 transport_id:1\\nR58M device\\n' ;;
  -s) echo "error: device '$2' not found" >&2; exit 1 ;;
esac`,
  });
  const { call } = await withPhoneApp({}, { PATH: folder, OSTREL_ADB: '', ADB_SERVER_SOCKET: 'tcp:10.0.0.1:5037' });
  const pair = (code: string) => call('phone.pair', { address: '10.0.0.7:37099', code });
  expect((await pair('654 321')).text).toContain('The phone did not accept the pairing code');
  expect((await pair('123-456')).text).toBe(
    'Paired with 10.0.0.7:37099 and connected to 10.0.0.7:4711. phone.devices shows the phone as "device" once it is ready.',
  );
  const listed = (await call('phone.devices')).text.split('\n');
  expect(listed.slice(-2)).toEqual(['Nearby:', expect.stringMatching(/^- 10\.0\.0\.8:4712 · pairing dialog open/)]);
  expect(readFileSync(join(folder, 'args'), 'utf8') + JSON.stringify(call.items())).not.toMatch(/123.?456/);
  for (const [serial, advice] of [
    ['10.0.0.7:4711', 'Reconnect wireless debugging.'],
    ['R58M', 'Plug its cable in again.'],
  ])
    expect((await call('phone.key', { serial, key: 'volume_up' })).text).toContain(advice);
});
