import { join } from 'node:path';
import { build } from 'esbuild';
import type { WholePage } from '../../app/ui/voice/whole-page.test-support.ts';
import { projectDir } from '../../scripts/folders.ts';
import { Browser, FakeBlob, Globals, World } from './browser.ts';
import { chats, FakeRuntime, secondsIn, spokenSecond } from './runtime.ts';

async function compile(): Promise<(globals: Record<string, unknown>) => void> {
  const { outputFiles } = await build({
    plugins: [{
      name: 'fast',
      setup(b) {
        b.onLoad({ filter: /files\/base64\.ts$/ }, () => ({
          contents: 'export const base64Of = async (blob) => blob.bytes.toString("base64"); export const bytesOfBase64 = (b) => Buffer.from(b, "base64");',
        }));
      },
    }],
    entryPoints: [join(projectDir, 'app/ui/voice/whole-page.test-support.ts')],
    define: { pcmWorkletAddress: '""' },
    loader: { '.css': 'empty' },
    bundle: true,
    write: false,
    format: 'iife',
  });
  const names = Object.keys(new Globals(new Browser(new World(Math.random))).values);
  const run = new Function(...names, outputFiles[0]!.text);
  return (globals) => run(...names.map((name) => globals[name]));
}

interface Second {
  number: number;
  page: Page;
  chat: string;
  at: number;
  /** It may be gone, but never there twice. */
  free?: string;
}

interface Microphone {
  onSamples(samples: Float32Array, rate: number): void;
  track: EventTarget;
}

export class Page {
  readonly globals: Globals;
  readonly app: WholePage;
  readonly microphones = new Set<Microphone>();
  drop = () => {};

  constructor(
    readonly life: Life,
    load: (globals: Record<string, unknown>) => void,
  ) {
    const { browser, world } = life;
    this.globals = new Globals(browser);
    load(this.globals.values);
    this.app = this.globals.values.wholePage as WholePage;
    this.#hum();
    this.app.start(
      (client) => this.#connect(client),
      (onSamples) => this.#openMicrophone(onSamples),
      () => {
        const length = 1 + Math.floor(world.random() * 5);
        let blocks: Uint8Array[] = [];
        const cut = () => ({ pcm: blocks, ms: blocks.splice(0, 0).length + blocks.length * 1000 });
        const take = () => {
          const piece = cut();
          blocks = [];
          return piece;
        };
        return {
          push(pcm) {
            if (pcm.length > 0) blocks.push(pcm);
            return blocks.length >= length ? take() : undefined;
          },
          flush: () => (blocks.length > 0 ? take() : undefined),
          rest: () => blocks,
        };
      },
    );
  }

  /** A microphone gives its blocks also while nobody speaks. */
  #hum(): void {
    for (const { onSamples } of this.microphones) onSamples(new Float32Array(), 16_000);
    this.life.world.later(500, () => this.#hum(), this.globals);
  }

  kill(): void {
    this.microphones.clear();
    this.drop();
    this.life.browser.kill(this.globals);
  }

  #openMicrophone(onSamples: Microphone['onSamples']): Promise<any> {
    const { world } = this.life;
    return new Promise((resolve, reject) => {
      world.soon(
        () => {
          if (!this.life.hasMicrophone) return reject(Object.assign(new Error('none'), { name: 'NotFoundError' }));
          const microphone = { onSamples, track: new EventTarget() };
          this.microphones.add(microphone);
          resolve({
            stream: { getAudioTracks: () => [microphone.track] },
            close: () => this.microphones.delete(microphone),
          });
        },
        this.globals,
        300,
      );
    });
  }

  #connect(client: any): Promise<any> {
    const { world, runtime } = this.life;
    return new Promise((resolve, reject) => {
      world.soon(
        () => {
          if (!runtime.up) return reject(new Error('down'));
          const { random } = world;
          let open = true;
          let end = () => {};
          const closed = new Promise<void>((done) => (end = done));
          this.drop = () => {
            open = false;
            end();
          };
          // Neither way do frames overtake each other.
          const arrival = { there: 0, back: 0 };
          const carry = (way: 'there' | 'back', run: () => unknown, page?: Globals) => {
            arrival[way] = Math.max(arrival[way], world.now + random() * 20);
            world.later(arrival[way] - world.now, run, page);
          };
          const reply = (frame: unknown) =>
            carry('back', () => open && client.receiveFrame(structuredClone(frame)), this.globals);
          resolve({
            closed,
            send: ({ id, method, params }: any) => {
              const sent = structuredClone(params);
              carry('there', () => {
                // What was on its way when the link broke may have arrived.
                if (!open && world.random() < 0.5) return;
                runtime.answer(method, sent).then(
                  (result) => reply({ id, result }),
                  (error) => {
                    if (error instanceof Error) console.error(error);
                    reply({ id, error });
                  },
                );
              });
            },
          });
          this.tell = (event, data) => reply({ event, data });
        },
        this.globals,
        100,
      );
    });
  }

  tell: (event: string, data: unknown) => void = () => {};
}

const load = await compile();

export class Life {
  readonly world: World;
  readonly browser: Browser;
  readonly runtime: FakeRuntime;
  pages: Page[] = [];
  hasMicrophone = true;
  readonly seconds: Second[] = [];
  readonly log: string[] = [];

  constructor(readonly random: () => number) {
    this.world = new World(random);
    this.browser = new Browser(this.world);
    this.runtime = new FakeRuntime(this.world);
    this.runtime.onReplaced = (conversationId) => {
      for (const page of this.pages) page.tell('draft.replaced', { conversationId });
    };
  }

  note(text: string): void {
    this.log.push(`${((this.world.now - 1_800_000_000_000) / 1000).toFixed(2)} ${text}`);
  }

  open(): Page {
    const page = new Page(this, load);
    this.pages.push(page);
    return page;
  }

  async speak(page: Page, seconds: number): Promise<void> {
    for (let n = 0; n < seconds; n++) {
      await this.world.run(1000);
      const chat = page.app.speakingInto();
      const [microphone] = page.microphones;
      if (!microphone || !chat || page.globals.dead) continue;
      const number = this.seconds.length + 1;
      this.seconds.push({ number, page, chat, at: this.world.now });
      microphone.onSamples(spokenSecond(number), 16_000);
    }
  }

  kill(page: Page, kindly: boolean): void {
    const { now } = this.world;
    page.globals.closed = kindly;
    if (kindly) page.globals.dispatchEvent(new Event('pagehide'));
    for (const second of this.seconds) {
      if (second.page !== page || second.free) continue;
      if (now - second.at < (kindly ? 50 : 4100)) second.free = 'died right after';
      if (this.browser.wasFull) second.free = 'full store';
    }
    this.pages = this.pages.filter((other) => other !== page);
    page.kill();
  }

  /** Where each second is, once all is quiet. */
  places(page: Page): Map<number, string[]> {
    const places = new Map<number, string[]>();
    const put = (second: number, place: string) => places.set(second, [...(places.get(second) ?? []), place]);
    const words = (text: string, place: string) => {
      for (const [, number] of text.matchAll(/s(\d+)\./gi)) put(Number(number), place);
    };
    const files = (attachments: readonly { fileId: string }[], place: string) => {
      for (const { fileId } of attachments) {
        const held = this.browser.records.get(`dictation:${fileId.replace('held/', '')}`) as any;
        const seconds = fileId.startsWith('held/')
          ? secondsIn((held?.blob as FakeBlob)?.bytes ?? new Uint8Array())
          : (this.runtime.files.get(fileId) ?? []);
        for (const second of seconds) put(second, `${place} ${fileId}`);
      }
    };
    for (const { body, attachments, id } of this.runtime.lines.values()) {
      words(body, `line ${id}`);
      files(attachments, `file of line ${id}`);
    }
    for (const chat of chats) {
      const { text, attachments } = page.app.draftOf(chat);
      words(text, `draft ${chat}`);
      files(attachments, `file of draft ${chat}`);
    }
    return places;
  }
}

export async function live(random: () => number): Promise<{ faults: string[]; life: Life }> {
  const life = new Life(random);
  const { world, runtime, browser } = life;
  const below = (count: number) => Math.floor(random() * count);
  const faults: string[] = [];
  life.open();
  await world.run(2000);
  const steps = 4 + below(14);
  for (let step = 0; step < steps; step++) {
    const page = life.pages[below(life.pages.length)] ?? life.open();
    const chat = chats[below(4) === 0 ? 1 : 0]!;
    let action = below(31);
    if (action < 12 && below(3) > 0) action = page.app.speakingInto() ? 7 : 0;
    const name = `page ${life.pages.indexOf(page) + 1}/${life.pages.length}`;
    if (action < 21 && !page.app.ready()) {
      await world.run(500);
    } else if (action < 7) {
      life.note(`${name} dictate ${chat}`);
      void page.app.dictate(chat);
    } else if (action < 12) {
      life.note(`${name} speaks into ${page.app.speakingInto()} from ${life.seconds.length + 1}`);
      await life.speak(page, 1 + below(9));
    } else if (action < 16) {
      life.note(`${name} stop ${page.app.speakingInto()}`);
      void page.app.stop();
    } else if (action < 19) {
      life.note(`${name} send ${chat} ${page.app.speechInto(chat)}`);
      void page.app.send(chat);
    } else if (action < 20) {
      life.note(`${name} cancel ${chat} ${page.app.speechInto(chat)}`);
      if (page.app.speechInto(chat))
        for (const second of life.seconds) if (second.chat === chat) second.free ??= 'cancelled';
      page.app.cancel(chat);
    } else if (action < 21) {
      life.note(`${name} hears again ${page.app.draftOf(chat).attachments.at(-1)?.fileId}`);
      void page.app.hearAgain(chat);
    } else if (action < 24) {
      const kindly = below(2) === 0;
      life.note(`${name} ${kindly ? 'closes' : 'dies'}`);
      life.kill(page, kindly);
      await world.run(random() * 100);
      if (life.pages.length === 0) life.open();
    } else if (action < 25) {
      if (life.pages.length < 2) life.note('another tab'), life.open();
    } else if (action < 27) {
      runtime.up = !runtime.up;
      life.note(`link ${runtime.up ? 'back' : 'lost'}`);
      if (!runtime.up) for (const { drop } of life.pages) drop();
    } else if (action < 29) {
      runtime.hearing = (['works', 'refuses', 'is slow'] as const)[below(3)]!;
      life.note(`hearing ${runtime.hearing}`);
    } else if (action < 30) {
      browser.full = !browser.full;
      browser.wasFull ||= browser.full;
      life.note(`store ${browser.full ? 'full' : 'has room'}`);
    } else {
      life.hasMicrophone = !life.hasMicrophone;
      life.note(`microphone ${life.hasMicrophone ? 'there' : 'gone'}`);
      if (!life.hasMicrophone)
        for (const { microphones } of life.pages) for (const { track } of microphones) track.dispatchEvent(new Event('ended'));
    }
    await world.run(random() ** 3 * (below(4) === 0 ? 20_000 : 2000));
  }

  Object.assign(life, { hasMicrophone: true });
  runtime.up = true;
  runtime.hearing = 'works';
  browser.full = false;
  life.note('quiet');
  await world.run(20_000);
  for (const page of life.pages) void page.app.stop();
  await world.run(120_000);
  for (const page of life.pages) if (page.microphones.size > 0) faults.push('an open microphone');
  for (const page of [...life.pages]) {
    life.kill(page, true);
    await world.run(1000);
  }
  const last = life.open();
  await world.run(200_000);

  const places = life.places(last);
  for (const { number, free } of life.seconds) {
    const found = places.get(number) ?? [];
    if (found.length > 1) faults.push(`second ${number} is there ${found.length} times: ${found.join(', ')} (${free})`);
    if (found.length === 0 && !free) faults.push(`second ${number} is lost`);
  }
  const heard = [...runtime.paid].flatMap(([id, times]) => Array(times).fill(runtime.files.get(id)).flat());
  for (const number of new Set(heard)) {
    const times = heard.filter((other) => other === number).length;
    if (times > 1 && !browser.wasFull) faults.push(`second ${number} was paid ${times} times`);
  }
  const shown = chats.flatMap((chat) => last.app.draftOf(chat).attachments.map(({ fileId }) => fileId));
  for (const key of browser.records.keys())
    if (!shown.includes(key.replace('dictation:', 'held/'))) faults.push(`left in the store: ${key}`);
  for (const key of Object.keys(browser.localStorage)) if (key.includes('unwritten')) faults.push(`left: ${key}`);
  return { faults, life };
}
