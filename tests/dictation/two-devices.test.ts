import { expect, test } from 'vitest';
import type { Attachment } from '../../common/records/message.ts';
import { randomNumbers } from '../support/random-numbers.ts';
import { Browser, World } from './browser.ts';
import { Page } from './page.ts';
import { chats, StandInRuntime } from './runtime.ts';

const [chat] = chats;

/** Each device has a browser and a link of its own. */
class Device {
  readonly browser: Browser;
  readonly hasMicrophone = false;
  online = true;
  page: Page;

  constructor(
    readonly world: World,
    readonly runtime: StandInRuntime,
  ) {
    this.browser = new Browser(world);
    this.page = new Page(this);
  }

  get text(): string {
    return this.page.app.draftOf(chat).text;
  }

  type(added: string): void {
    this.page.app.updateDraft(chat, { text: this.text + added });
  }

  send(): Promise<void> {
    return this.page.app.send(chat);
  }

  setOnline(online: boolean): void {
    this.online = online;
    if (!online) this.page.breakLink();
  }

  reload(): void {
    this.page.globals.closed = true;
    this.page.globals.dispatchEvent(new Event('pagehide'));
    this.page.kill();
    this.page = new Page(this);
  }

  /** The person turns to it. */
  focus(): void {
    this.page.globals.dispatchEvent(new Event('focus'));
  }
}

async function twoDevices(random = Math.random) {
  const world = new World(random);
  const runtime = new StandInRuntime(world);
  const [desk, phone] = [new Device(world, runtime), new Device(world, runtime)];
  runtime.tell = (event, data) => {
    for (const { page } of [desk, phone]) page.tell(event, data);
  };
  await world.run(2000);
  return { world, runtime, desk, phone, sent: () => [...runtime.lines.values()].map(({ text }) => text) };
}

test('what one device sends leaves the other, which keeps only what the first had not been told of yet', async () => {
  for (const [saved, line, left] of [
    [true, 'Milk and bread', ''],
    [false, 'Milk', 'and bread'],
  ] as const) {
    const { world, desk, phone, sent } = await twoDevices();
    desk.type('Milk');
    await world.run(2000);
    phone.reload();
    await world.run(2000);
    phone.type(' and bread');
    if (saved) await world.run(2000);
    await desk.send();
    await world.run(5000);
    desk.focus();
    await world.run(1000);
    expect([sent(), desk.text, phone.text]).toEqual([[line], left, left]);
  }
});

test('a draft that both devices send is one line, unless its words were changed or are said again', async () => {
  for (const [added, lines] of [
    ['', ['Milk']],
    [' and bread', ['Milk and bread', 'Milk']],
  ] as const) {
    // What is on its way when the link breaks is lost.
    const { world, desk, phone, sent } = await twoDevices(() => 0.1);
    phone.type('Milk');
    await world.run(2000);
    desk.focus();
    await world.run(1000);
    phone.setOnline(false);
    await phone.send();
    await world.run(1000);
    if (added) desk.type(added);
    await desk.send();
    await world.run(2000);
    phone.setOnline(true);
    await world.run(10_000);
    expect([sent(), desk.text, phone.text]).toEqual([lines, '', '']);
    for (const device of [desk, phone]) {
      device.type('Milk');
      await device.send();
      await world.run(2000);
    }
    expect(sent()).toEqual([...lines, 'Milk', 'Milk']);
  }
});

test('of more files than a line carries, none comes back once the others are sent', async () => {
  const { world, runtime, desk } = await twoDevices();
  const files = Array.from(
    { length: 21 },
    (_, at): Attachment => ({ fileId: `f${at}`, name: 'a', mime: 'text/plain', size: 1 }),
  );
  for (let count = 1; count <= files.length; count++) {
    desk.page.app.updateDraft(chat, { attachments: files.slice(0, count) });
    await world.run(1000);
  }
  desk.reload();
  await world.run(2000);
  expect(desk.page.app.draftOf(chat).attachments).toHaveLength(21);
  desk.page.app.updateDraft(chat, { attachments: files.slice(1) });
  await world.run(1000);
  await desk.send();
  await world.run(2000);
  desk.focus();
  await world.run(2000);
  expect(desk.page.app.draftOf(chat).attachments).toEqual([]);
  expect([...runtime.lines.values()].map(({ attachments }) => attachments.length)).toEqual([20]);
});

test('whatever two devices do with one draft, no word is lost, and none that was sent stays in a composer', async () => {
  for (let seed = 1; seed <= Number(process.env.RUNS ?? 60); seed++) {
    const below = randomNumbers(seed * 7919);
    const { world, runtime, sent, desk, phone } = await twoDevices(() => below(2 ** 20) / 2 ** 20);
    const devices = { desk, phone };
    const log: string[] = [];
    const words: string[] = [];
    /** Both devices went on with these while one was away. */
    const parted = new Set<string>();
    let last = devices.desk;
    for (let steps = 5 + below(15); steps > 0; steps--) {
      const name = below(2) === 0 ? 'desk' : 'phone';
      const device = devices[name];
      if (device !== last) {
        await world.run(1000);
        device.focus();
        await world.run(1000);
      }
      last = device;
      const action = below(12);
      if (action < 6) {
        words.push(`w${words.length + 1}`);
        device.type(` ${words.at(-1)}`);
      } else if (action < 9) {
        void device.send();
      } else if (action < 11) device.setOnline(!device.online);
      else if (desk.online && phone.online) device.reload();
      for (const { online, text } of Object.values(devices))
        if (!online) for (const word of text.split(' ')) parted.add(word);
      log.push(`${world.passed | 0} ${name} ${action} "${device.text}" ${device.online ? '' : 'offline'}`);
      await world.run(100 + world.random() ** 2 * 4000);
    }
    for (const device of Object.values(devices)) device.setOnline(true);
    await world.run(60_000);
    for (const device of Object.values(devices)) device.focus();
    await world.run(5000);
    const lines = sent();
    const stored = runtime.draftOf(chat).split(' ');
    const composers = [devices.desk.text, devices.phone.text];
    const trouble = `seed ${seed}:\n${log.join('\n')}\nsent ${JSON.stringify(lines)}, left ${JSON.stringify(composers)}`;
    const out = lines.join(' ').split(' ');
    const left = composers.join(' ').split(' ');
    expect(
      words.filter((word) => ![...out, ...left, ...stored].includes(word)),
      trouble,
    ).toEqual([]);
    expect(
      composers.filter((text) => lines.some((line) => `${text} `.startsWith(` ${line} `))),
      trouble,
    ).toEqual([]);
    expect(
      words.filter((word) => out.includes(word) && left.includes(word) && !parted.has(word)),
      trouble,
    ).toEqual([]);
    expect(
      words.filter((word) => out.indexOf(word) !== out.lastIndexOf(word) && !parted.has(word)),
      trouble,
    ).toEqual([]);
  }
});
