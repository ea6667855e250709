import { asObject } from '../../common/json.ts';
import { Browser, FakeBlob, World } from './browser.ts';
import { Page } from './page.ts';
import { chats, StandInRuntime, secondsIn, spokenSecond } from './runtime.ts';

interface Second {
  page: Page;
  chat: string;
  at: number;
  /** Cancelled, or said right before its page died: it may be gone, but is never there twice. */
  mayGo?: boolean;
  cancelled?: boolean;
}

/** What a page that dies may take along, with the moment that the write takes. */
const journalMs = 3500;

/** One person who dictates, and all that goes wrong meanwhile. */
export class Life {
  readonly world: World;
  readonly browser: Browser;
  readonly runtime: StandInRuntime;
  readonly log: string[] = [];
  readonly seconds: Second[] = [];
  pages: Page[] = [];
  hasMicrophone = true;

  constructor(private readonly below: (count: number) => number) {
    this.world = new World(() => below(2 ** 20) / 2 ** 20);
    this.browser = new Browser(this.world);
    this.runtime = new StandInRuntime(this.world);
    this.runtime.tell = (event, data) => {
      for (const page of this.pages) page.tell(event, data);
    };
  }

  get online(): boolean {
    return this.runtime.up;
  }

  /** Gives what is wrong once all is quiet again. */
  async run(): Promise<string[]> {
    this.#open();
    await this.world.run(2000);
    // Most that can be lost or doubled is so between two writes.
    this.browser.onTransaction = ({ dead }) => {
      const page = this.pages[this.below(this.pages.length)];
      if (!dead && page && this.below(16) === 0) this.world.soon(() => this.#end(page, 'dies in a write'));
    };
    for (let steps = 4 + this.below(14); steps > 0; steps--) {
      await this.#step();
      await this.world.run(this.world.random() ** 3 * (this.below(4) === 0 ? 20_000 : 2000));
    }
    this.browser.onTransaction = () => {};
    return this.#faults(await this.#quiet());
  }

  async #step(): Promise<void> {
    const { below, browser, runtime } = this;
    const page = this.pages[below(this.pages.length)] ?? this.#open();
    const chat = chats[below(4) === 0 ? 1 : 0];
    const { app } = page;
    const note = (text: string) => this.#note(`${text} (tab ${this.pages.indexOf(page) + 1} of ${this.pages.length})`);
    const action = below(30);
    if (action < 20 && !app.ready()) return;
    if (action < 12) {
      if (app.speakingInto()) return this.#speak(page, 1 + below(9));
      note(`dictates into ${chat}`);
      void app.dictate(chat);
    } else if (action < 16) {
      note('stops');
      void app.stop();
    } else if (action < 19) {
      note(`sends ${chat}`);
      void app.send(chat);
    } else if (action < 20) {
      note(`cancels ${chat}`);
      const isHeard = app.speechInto(chat) !== undefined;
      const there = new Set(this.#places(page).map(([second]) => second));
      for (const [index, second] of this.seconds.entries()) {
        if (second.chat !== chat) continue;
        second.mayGo = true;
        second.cancelled ||= isHeard && second.page === page && !there.has(index + 1);
      }
      app.cancel(chat);
    } else if (action < 22) this.#end(page, 'closes');
    else if (action < 24) {
      if (this.pages.length < 2) this.#open();
    } else if (action < 26) {
      runtime.up = !runtime.up;
      note(`link ${runtime.up ? 'back' : 'lost'}`);
      if (!runtime.up) for (const { breakLink } of this.pages) breakLink();
    } else if (action < 28) {
      runtime.hearing = (['works', 'refuses', 'is slow'] as const)[below(3)] ?? 'works';
      note(`hearing ${runtime.hearing}`);
    } else if (action < 29) {
      browser.full = !browser.full;
      browser.wasFull = true;
      note(browser.full ? 'store full' : 'store has room');
    } else {
      this.hasMicrophone = !this.hasMicrophone;
      note(`microphone ${this.hasMicrophone ? 'there' : 'gone'}`);
      const ended = this.hasMicrophone ? [] : this.pages.flatMap(({ microphones }) => [...microphones]);
      for (const { track } of ended) track.dispatchEvent(new Event('ended'));
    }
  }

  async #speak(page: Page, seconds: number): Promise<void> {
    this.#note(`says ${seconds} s from ${this.seconds.length + 1} on`);
    for (let said = 0; said < seconds; said++) {
      await this.world.run(1000);
      const chat = page.app.speakingInto();
      const [microphone] = page.microphones;
      if (!microphone || !chat) continue;
      this.seconds.push({ page, chat, at: this.world.now });
      microphone.onSamples(spokenSecond(this.seconds.length), 16_000);
    }
  }

  async #quiet(): Promise<Page> {
    this.#note('quiet');
    this.hasMicrophone = this.runtime.up = true;
    this.runtime.hearing = 'works';
    this.browser.full = false;
    await this.world.run(20_000);
    for (const { app } of this.pages) void app.stop();
    await this.world.run(120_000);
    return this.pages[0] ?? this.#open();
  }

  async #faults(page: Page): Promise<string[]> {
    const { browser, pages, runtime, seconds, world } = this;
    const faults = pages.flatMap(({ microphones }) => [...microphones].map(() => 'an open microphone'));
    for (const other of [...pages]) {
      this.#end(other, 'closes');
      await world.run(1000);
    }
    const last = this.pages[0] ?? page;
    await world.run(200_000);
    const places = this.#places(last);
    for (const [index, { mayGo, cancelled }] of seconds.entries()) {
      const found = places.filter(([second]) => second === index + 1).map(([, place]) => place);
      if (cancelled && found.length > 0) faults.push(`second ${index + 1} is back: [${found}]`);
      if (found.length > 1 || (found.length === 0 && !mayGo)) faults.push(`second ${index + 1}: [${found}]`);
    }
    const paid = runtime.paid.flatMap((file) => runtime.files.get(file) ?? []);
    // What a full store did not keep of the words is heard again.
    if (!browser.wasFull && new Set(paid).size < paid.length) faults.push(`paid twice: ${paid}`);
    const shown = chats.flatMap((chat) => last.app.draftOf(chat).attachments.map(({ fileId }) => fileId));
    const unwritten = Object.keys(browser.localStorage).filter((key) => key.startsWith('ot.unwritten.'));
    const left = [...browser.records.keys(), ...unwritten];
    faults.push(...left.filter((key) => !shown.includes(key.replace('dictation:', 'held/'))));
    return faults;
  }

  /** Where each second is. */
  #places(page: Page): [number, string][] {
    const texts = [
      ...[...this.runtime.lines].map(([id, line]) => [id, line] as const),
      ...chats.map((chat) => [`draft of ${chat}`, page.app.draftOf(chat)] as const),
    ];
    return texts.flatMap(([place, { text, attachments }]) => [
      ...[...text.matchAll(/s(\d+)\./gi)].map(([, second]): [number, string] => [Number(second), place]),
      ...attachments.flatMap(({ fileId }) =>
        this.#secondsOf(fileId).map((second): [number, string] => [second, `recording in ${place}`]),
      ),
    ]);
  }

  #secondsOf(fileId: string): number[] {
    const { blob } = asObject(this.browser.records.get(fileId.replace('held/', 'dictation:')));
    return blob instanceof FakeBlob ? secondsIn(blob.bytes) : (this.runtime.files.get(fileId) ?? []);
  }

  #open(): Page {
    this.#note('opens a tab');
    const page = new Page(this);
    this.pages.push(page);
    return page;
  }

  #end(page: Page, how: 'closes' | 'dies in a write'): void {
    if (!this.pages.includes(page)) return;
    this.#note(how);
    const kindly = how === 'closes';
    page.globals.closed = kindly;
    if (kindly) page.globals.dispatchEvent(new Event('pagehide'));
    for (const second of this.seconds) {
      const isFresh = this.world.now - second.at < (kindly ? 50 : journalMs);
      const isOwn = second.page === page;
      // What an ended page has left was taken up by another.
      const isLeft = !this.pages.includes(second.page);
      if ((isOwn && isFresh) || ((isOwn || isLeft) && this.browser.wasFull)) second.mayGo = true;
    }
    this.pages = this.pages.filter((other) => other !== page);
    page.kill();
    if (this.pages.length === 0) this.#open();
  }

  #note(text: string): void {
    this.log.push(`${(this.world.passed / 1000).toFixed(2)} ${text}`);
  }
}
