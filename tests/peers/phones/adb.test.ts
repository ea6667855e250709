import { execFile, spawn, spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { connect, createServer, type NetConnectOpts } from 'node:net';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { AndroidPhone, type ScreenElement } from '../../../fakes/android-phone/android-phone.ts';
import { PhoneUse } from '../../../runtime/phone-use/phone-use.ts';
import { toolsOf } from '../../support/call-tool.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { testCompany } from '../../support/test-company.ts';

const field: ScreenElement = { cls: 'EditText', id: 'entry', bounds: [100, 300, 980, 500], focused: true };
const sendButton: ScreenElement = { cls: 'ImageButton', desc: 'Send', bounds: [900, 600, 1000, 700] };

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const { port } = server.address() as { port: number };
  await new Promise((resolve) => server.close(resolve));
  return port;
}

/** Mara at work with Debian's adb, on a server of its own, and with phones that it reaches. */
async function atWork(...names: string[]) {
  const port = await freePort();
  const { services, mara, chat } = await testCompany({}, { OSTREL_ADB: '', ANDROID_ADB_SERVER_PORT: String(port) });
  const phones: AndroidPhone[] = [];
  await services.phoneUse.available();
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  for (const name of names) {
    const phone = await AndroidPhone.start(name);
    onTestFinished(() => phone.close());
    phone.front = 'com.example.chat';
    phone.elements = [{ ...field }, { ...sendButton }];
    phones.push(phone);
    expect((await call('phone.connect', { address: phone.address })).text).toContain('(state: device)');
  }
  return { services, call, phones, phone: phones[0]!, port };
}

test('an agent reads a phone, types what nobody would think of, and sends it', async () => {
  const { services, call, phone } = await atWork('Pixel_7');
  expect((await call('phone.devices')).text).toBe(`- ${phone.address} · device · ADB · Pixel 7`);
  expect((await call('phone.ui_tree')).text).toContain('- ImageButton (Send) (tap) @950,650');
  const text = `it's "100%sure" & 5 % s$HOME \`id\`\n\n\\n;#'`;
  expect((await call('phone.type', { text })).text).toContain('Not verified');
  expect(phone.typed).toBe(text);

  const refused = await call('phone.type', { text: 'Hello\nGrüße' });
  expect(refused.text).toContain('nothing was typed');
  expect(phone.typed).toBe(text);
  expect((await call('phone.tap', { x: 950, y: 650 })).text).toMatch(/^Tapped 950,650\. Not verified/);
  expect(phone.taps).toEqual(['Send']);
  expect((await call('phone.tap', { x: 1080, y: 100 })).text).toContain('is outside the phone screen (1080×2400)');
  expect((await call('phone.key', { key: 'back' })).text).toContain('KEYCODE_BACK');
  const picture = await call('phone.screenshot');
  expect(picture.text).toContain('screen 1080×2400; image 720×1600 (1 image pixel = 1.5 phone pixels)');
  expect(services.phoneUse.here().adb).toEqual([phone.address]);
});

test('a text that breaks off is told as what it is', async () => {
  const { call, phone } = await atWork('Pixel_7');
  phone.before = (_, args) => args[1] === 'three' && phone.drop();
  const cut = await call('phone.type', { text: 'one\ntwo\nthree\nfour' });
  expect(cut.text).toContain('4 of 7 pieces were typed, and the next may have been in part');
  expect(cut.effect).toEqual({ status: 'unknown' });
});

test('a locked phone is left alone, and what did not open is not called opened', async () => {
  const { call, phone } = await atWork('Pixel_7');
  phone.locked = true;
  expect((await call('phone.ui_tree')).text).toBe('The phone is locked. The person unlocks it on the phone.');
  const url = 'https://a.test/?q=a b&c=\'"$(id)';
  expect((await call('phone.open', { url })).text).toMatch(/^Nothing was opened\. The phone is locked/);
  const waiting = call('phone.wait', { for: 'unlocked', timeoutS: 20 });
  await expect.poll(() => phone.started.length).toBeGreaterThan(10);
  phone.locked = false;
  expect((await waiting).text).toMatch(/: it came\.$/);
  expect((await call('phone.open', { url })).text).toContain('"opened":"https://a.test/');
  expect(phone.started.find(([name]) => name === 'am')?.at(-1)).toBe(new URL(url).href);
  const unopened = await call('phone.open', { url: 'https://nobody.test/' });
  expect([unopened.isError, unopened.text]).toEqual([true, expect.stringContaining('did not open the link')]);
  expect((await call('phone.open', { package: 'org.absent.app' })).text).toContain('is not installed');
  phone.animating = true;
  expect((await call('phone.ui_tree')).text).toContain('could not dump its screen');
});

test('two phones work at once, and no step goes to the wrong one', async () => {
  const { call, phones } = await atWork('Pixel_7', 'Galaxy_S9');
  expect((await call('phone.tap', { x: 950, y: 650 })).text).toMatch(/^Several phones are connected \(.*; pass serial/);
  await Promise.all(phones.map(({ address }, at) => call('phone.type', { text: `for ${at}`, serial: address })));
  expect(phones.map(({ typed }) => typed)).toEqual(['for 0', 'for 1']);
  const trees = await Promise.all(
    [...phones, ...phones].map(({ address }) => call('phone.ui_tree', { serial: address })),
  );
  expect(trees.map(({ text }) => /"for \d"/.exec(text)?.[0])).toEqual(['"for 0"', '"for 1"', '"for 0"', '"for 1"']);
  phones[1]?.close();
  await expect
    .poll(async () => (await call('phone.devices')).text.split('\n').filter((line) => line.includes('· device')))
    .toHaveLength(1);
});

test('an agent looks after a phone, and nothing that it writes there is a command', async () => {
  const { call, phone, services } = await atWork('Pixel_7');
  const facts = {
    online: true,
    display: 'on',
    power: 'on',
    batteryPercent: 25,
    androidVersion: '14',
    model: 'Pixel_7',
  };
  expect(JSON.parse((await call('phone.status')).text)).toMatchObject(facts);
  const setting = { namespace: 'secure', key: 'greeting' };
  const value = `it's $(id) "mine"; rm -rf / #`;
  expect((await call('phone.setting', { ...setting, action: 'put', value })).text).toContain('"saved":true');
  expect(phone.settings.get('secure/greeting')).toBe(value);
  expect((await call('phone.setting', { ...setting, action: 'get', value })).isError).toBe(true);
  expect((await call('phone.apps', { action: 'list', filter: 'SHOP' })).text).toContain('["com.example.shop"]');
  expect((await call('phone.apps', { action: 'clear', package: 'com.example.shop' })).text).toContain('Success');
  expect((await call('phone.apps', { action: 'clear', package: 'a;reboot' })).isError).toBe(true);
  expect(JSON.stringify(call.items())).not.toContain('mine');

  services.bus.emit('phoneUse.attached', { deviceId: 'dev_p', on: true, model: 'Google Pixel 7', ready: false });
  const before = phone.started.length;
  expect((await call('phone.status', { serial: phone.address })).text).toContain('Phone use is off for a matching');
  expect(phone.started.length).toBe(before);
  services.bus.emit('phoneUse.attached', { deviceId: 'dev_p', on: false });
});

test('no secret stands among the arguments of adb', async () => {
  const { services, call, phone } = await atWork('Pixel_7');
  const { id } = await services.secrets.save({ label: 'Bank', kind: 'password', value: 'Rosenkohl-4711' });
  phone.elements[0]!.password = true;
  const seen: string[] = [];
  phone.before = () => {
    for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
      const line = attempt(() => readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')) ?? '';
      if (/^\S*adb /.test(line)) seen.push(line);
    }
  };
  expect((await call('phone.type', { text: `secret://${id}` })).text).toContain('The phone got the stored value');
  expect(phone.typed).toBe('Rosenkohl-4711');
  expect(seen.filter((line) => line.includes(' shell '))).not.toEqual([]);
  expect(seen.join()).not.toContain('Rosenkohl');
});

const listens = (at: NetConnectOpts) =>
  new Promise((resolve) => {
    const socket = connect(at, () => resolve(true)).on('error', () => resolve(false));
    onTestFinished(() => void socket.destroy());
  });

/** A home that another account may use, and how to run adb as that account. */
function strangersHome() {
  const home = tempFolder();
  openToAll(home);
  return ['runuser', '-u', 'nobody', '--', 'env', `HOME=${home}`, 'PATH=/usr/bin:/bin', 'adb'];
}

function openToAll(folder: string): void {
  chmodSync(folder, 0o777);
  for (let at = dirname(folder); at !== '/'; at = dirname(at)) chmodSync(at, statSync(at).mode | 0o011);
}

test('no other account reaches the phones, and they stay until the last company of this one ends', async () => {
  const { services, phone, port } = await atWork('Pixel_7');
  const { home } = services.outside;
  const path = join(home, '.android', 'tamsel', 'adb');
  expect([await listens({ path }), await listens({ port })]).toEqual([true, false]);
  // Only what the server's own folder forbids keeps them out.
  openToAll(dirname(dirname(path)));
  const devices = ([command = '', ...args]: string[]) =>
    spawnSync(command, [...args, '-L', `localfilesystem:${path}`, 'devices'], { env: { PATH: process.env.PATH } });
  expect(devices(['adb']).stdout.toString()).toContain(phone.address);
  expect(devices(strangersHome())).toMatchObject({ status: 1, stdout: Buffer.from('') });

  const other = new PhoneUse(services);
  expect(await other.devices()).toMatchObject([{ serial: phone.address, state: 'device' }]);
  await services.phoneUse.stop();
  expect(await other.devices()).toMatchObject([{ serial: phone.address, state: 'device' }]);
  await other.stop();
  await expect.poll(() => listens({ path })).toBe(false);
});

test('a server that another program started outlives the companies that use it', async () => {
  const { services, call } = await atWork();
  const env = { PATH: process.env.PATH, HOME: services.outside.home };
  const path = join(env.HOME, '.android', 'tamsel', 'adb');
  mkdirSync(dirname(path), { recursive: true });
  const server = spawn('adb', ['-L', `localfilesystem:${path}`, 'nodaemon', 'server'], { env, stdio: 'ignore' });
  onTestFinished(() => void server.kill());
  await expect.poll(() => listens({ path })).toBe(true);
  await call('phone.devices');
  await services.phoneUse.stop();
  expect(await listens({ path })).toBe(true);
});

test.each([
  ['this account', true],
  ['another account', false],
])('the server that a program of %s runs at the usual port: used %s', async (_name, isOwn) => {
  const { services, call, port } = await atWork();
  const phone = await AndroidPhone.start('Pixel_7');
  onTestFinished(() => phone.close());
  const env = { PATH: process.env.PATH, HOME: services.outside.home };
  const [command = '', ...args] = [...(isOwn ? ['adb'] : strangersHome()), '-P', String(port)];
  const server = spawn(command, [...args, 'nodaemon', 'server'], { env, stdio: 'ignore', detached: true });
  onTestFinished(() => void (server.pid && process.kill(-server.pid)));
  await expect.poll(() => listens({ port })).toBe(true);
  const { stdout } = await promisify(execFile)(command, [...args, 'connect', phone.address], { env });
  expect(stdout).toContain('connected to');
  expect((await call('phone.devices')).text.includes(phone.address)).toBe(isOwn);
});
