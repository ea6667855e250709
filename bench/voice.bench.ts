import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { mebibyte } from '../common/sizes.ts';
import { firstChat } from '../tests/page/chat-page.ts';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import type { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { percentile, report, timeOf } from './measure.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';

const rounds = 5;

/** The microphone's blocks come from the bench, as fast as the page takes them. */
const playMicrophone = `AudioWorkletNode = class extends AudioWorkletNode {
  constructor(...given) { super(...given); window.tap = this.port; }
};
speak = async (seconds) => {
  const blocks = Array.from({ length: 625 }, (_, block) => Float32Array.from({ length: 512 }, (_, at) =>
    block > 595 ? 0 : 0.2 * Math.sin((block * 512 + at) / 12) * (1 + Math.sin((block * 512 + at) / 3000))));
  const hear = tap.onmessage;
  for (let block = 0; block < seconds * 31.25; block++) {
    hear({ data: blocks[block % blocks.length].slice() });
    if (block % 100 === 0) await new Promise((resolve) => setTimeout(resolve));
  }
};`;

/** Dictation in the built page. */
export async function run(): Promise<void> {
  const recogniser = await Recogniser.start();
  const browser = await launchChromium();
  try {
    const dictateOn = async (runtime: RuntimeProcess) => {
      const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
      const scripts = scriptsOf(page);
      await page.addInitScript(playMicrophone);
      await openChat(page, runtime, recogniser.url);
      const before = await scripts();
      await dictate(page, recogniser, 10);
      const after = await scripts();
      report(
        'kB',
        { label: 'of voice loaded before anybody speaks', value: before.voice / 1000 },
        { label: 'what speaking loads', value: (after.all - before.all) / 1000 },
      );
      for (const seconds of [10, 60]) {
        const ours: number[] = [];
        const bare: number[] = [];
        for (let round = 0; round < rounds; round++) {
          ours.push(await dictate(page, recogniser, seconds));
          bare.push(await timeOf(() => recogniser.hear(seconds)));
        }
        report(
          'ms',
          { label: `from the last word to the text, after ${seconds} s`, value: percentile(ours, 50) },
          { label: 'the bare recogniser', value: percentile(bare, 50) },
        );
      }
      await measureHour(page, recogniser);
    };
    await withFolder((data) => withRuntimeOn(data, dictateOn, { fake: false }));
  } finally {
    await browser.close();
    recogniser.close();
  }
}

async function openChat(page: Page, runtime: RuntimeProcess, baseUrl: string): Promise<void> {
  await runtime.call('settings.update', { onboarding: { step: 'done' }, routing: { allowPaidFallback: true } });
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl, apiKey: 'made-up-key' });
  const hearing = async () => (await runtime.call('models.uses')).find(({ use }) => use === 'stt')?.state;
  while ((await hearing()) !== 'ready') await sleep(500);
  const { chatId } = await firstChat(runtime);
  await page.goto(`${runtime.url}/#/chat/${chatId}?token=${runtime.token}`);
  await page.locator('button[aria-label="Dictate"]:enabled').waitFor();
  // Whatever the page loads by itself.
  await page.waitForLoadState('networkidle');
}

/** The milliseconds between the last word and the text. */
async function dictate(page: Page, recogniser: Recogniser, seconds: number): Promise<number> {
  const field = page.getByRole('textbox', { name: /^Message / });
  await field.fill('');
  await start(page);
  const last = Math.min(seconds, 10);
  await page.evaluate(`speak(${seconds - last})`);
  // Who speaks for long is heard meanwhile.
  if (seconds > last) await recogniser.settled();
  await page.evaluate(`speak(${last})`);
  return page.evaluate(`(async () => {
    const stopped = performance.now();
    document.querySelector('button[aria-label="Stop dictation"]').click();
    const field = document.querySelector('textarea[aria-label^=Message]');
    while (!field.value) await new Promise(requestAnimationFrame);
    return performance.now() - stopped;
  })()`);
}

async function measureHour(page: Page, recogniser: Recogniser): Promise<void> {
  recogniser.isSlow = false;
  await start(page);
  const sizes: number[] = [];
  for (const minutes of [2, 58]) {
    await page.evaluate(`speak(${minutes * 60})`);
    await recogniser.settled();
    sizes.push(await pageBytes(page));
  }
  const [early = 0, late = 0] = sizes;
  report(
    'MB',
    { label: 'the page after an hour of speaking', value: late / mebibyte },
    { label: 'after 2 minutes', value: early / mebibyte },
  );
  await page.getByRole('button', { name: 'Stop dictation' }).click();
}

async function start(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Dictate', exact: true }).click();
  await page.getByRole('button', { name: 'Stop dictation' }).waitFor();
}

/** All that the page's scripts hold, sound and other bytes too. */
async function pageBytes(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize, backingStorageSize = 0 } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize + backingStorageSize;
}

/** The bytes of the scripts that the page has loaded, and of those that keep or judge what is said. */
function scriptsOf(page: Page): () => Promise<{ all: number; voice: number }> {
  const loaded: Promise<Buffer>[] = [];
  page.on('response', (response) => {
    if (response.url().endsWith('.js')) loaded.push(response.body());
  });
  return async () => {
    const bodies = await Promise.all(loaded);
    const sizeOf = (some: Buffer[]) => some.reduce((sum, { length }) => sum + length, 0);
    const hears = (body: Buffer) => /dictation-take:|InferenceSession/.test(body.toString());
    return { all: sizeOf(bodies), voice: sizeOf(bodies.filter(hears)) };
  };
}

class Recogniser {
  /** It hears ten times as fast as people speak, after a moment. */
  isSlow = true;
  #requests = 0;
  readonly #server = createServer(async (request, response) => {
    this.#requests++;
    const body = await buffer(request);
    const isSound = request.url?.endsWith('/audio/transcriptions');
    // 16 kHz have 32 bytes for each millisecond.
    if (isSound && this.isSlow) await sleep(300 + body.length / 32 / 10);
    response.setHeader('Content-Type', 'application/json');
    response.end(JSON.stringify(isSound ? { text: 'Some words.' } : { data: [{ id: 'whisper-1' }] }));
  });

  static async start(): Promise<Recogniser> {
    const recogniser = new Recogniser();
    await once(recogniser.#server.listen(0, '127.0.0.1'), 'listening');
    return recogniser;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  async hear(seconds: number): Promise<void> {
    const form = new FormData();
    form.append('file', new Blob([new Uint8Array(seconds * 32_000)]), 'a.wav');
    await (await fetch(`${this.url}/audio/transcriptions`, { method: 'POST', body: form })).json();
  }

  /** Once nothing new has come for a while. */
  async settled(): Promise<void> {
    for (let seen = -1; seen !== this.#requests; ) {
      seen = this.#requests;
      await sleep(5000);
    }
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }
}
