import { join } from 'node:path';
import { build, type Plugin } from 'esbuild';
import type { OpenMicrophone } from '../../app/ui/voice/sound/recording-input.ts';
import type { Cutter } from '../../app/ui/voice/takes/take.ts';
import type { WholePage } from '../../app/ui/voice/whole-page.test-support.ts';
import type { RpcRequest } from '../../common/rpc.ts';
import { projectDir } from '../../scripts/folders.ts';
import { Browser, Globals, World } from './browser.ts';
import type { StandInRuntime } from './runtime.ts';

/** What a page lives in. */
interface Surroundings {
  world: World;
  browser: Browser;
  runtime: StandInRuntime;
  readonly online: boolean;
  readonly hasMicrophone: boolean;
}

interface Link {
  send(request: RpcRequest): void;
  closed: Promise<void>;
}

interface Client {
  receiveFrame(frame: unknown): void;
}

/** The page's own way is slow outside a browser, and would take most of the time. */
const quickBase64: Plugin = {
  name: 'quick-base64',
  setup({ onLoad }) {
    const contents =
      "export const base64Of = async ({ bytes }) => bytes.toString('base64'); export const bytesOfBase64 = 0;";
    onLoad({ filter: /[\\/]base64\.ts$/ }, () => ({ contents }));
  },
};

/** The page's code, to be run in any number of pages. */
async function compile(): Promise<(globals: Globals) => void> {
  const { outputFiles } = await build({
    entryPoints: [join(projectDir, 'app/ui/voice/whole-page.test-support.ts')],
    define: { pcmWorkletAddress: '""' },
    plugins: [quickBase64],
    bundle: true,
    write: false,
    format: 'iife',
  });
  const names = Object.keys(new Globals(new Browser(new World(Math.random))).values);
  const run = new Function(...names, outputFiles[0]!.text);
  return ({ values }) => run(...names.map((name) => values[name]));
}

const load = await compile();

/** The whole page but its views, in a tab of its own. */
export class Page {
  readonly globals: Globals;
  readonly app: WholePage;
  readonly microphones = new Set<{ track: EventTarget; onSamples(samples: Float32Array, rate: number): void }>();
  breakLink = () => {};
  tell: (event: string, data: unknown) => void = () => {};

  constructor(private readonly life: Surroundings) {
    this.globals = new Globals(life.browser);
    load(this.globals);
    this.app = this.globals.values.wholePage as WholePage;
    this.#hum();
    this.app.start(
      (client) => this.#connect(client),
      (onSamples) => this.#openMicrophone(onSamples),
      () => cutAfter(1 + Math.floor(life.world.random() * 5)),
    );
  }

  kill(): void {
    this.microphones.clear();
    this.breakLink();
    this.life.browser.kill(this.globals);
  }

  /** A microphone gives its blocks also while nobody speaks. */
  #hum(): void {
    for (const { onSamples } of this.microphones) onSamples(new Float32Array(), 16_000);
    this.life.world.later(500, () => this.#hum(), this.globals);
  }

  async #openMicrophone(onSamples: Parameters<OpenMicrophone>[0]): ReturnType<OpenMicrophone> {
    await this.#wait(300);
    if (!this.life.hasMicrophone) throw Object.assign(new Error('None.'), { name: 'NotFoundError' });
    const microphone = { onSamples, track: new EventTarget() };
    this.microphones.add(microphone);
    const stream = { getAudioTracks: () => [microphone.track] } as unknown as MediaStream;
    return { stream, close: () => void this.microphones.delete(microphone) };
  }

  async #connect(client: Client): Promise<Link> {
    const { world, runtime } = this.life;
    await this.#wait(100);
    if (!this.life.online) throw new Error('down');
    let open = true;
    const closed = new Promise<void>((resolve) => {
      this.breakLink = () => {
        open = false;
        resolve();
      };
    });
    // Neither way do frames overtake each other.
    const arrival = { there: 0, back: 0 };
    const carry = (way: 'there' | 'back', run: () => unknown) => {
      arrival[way] = Math.max(arrival[way], world.now + world.random() * 20);
      world.later(arrival[way] - world.now, run);
    };
    const reply = (frame: unknown) => carry('back', () => open && client.receiveFrame(structuredClone(frame)));
    this.tell = (event, data) => reply({ event, data });
    const send = ({ id, method, params }: RpcRequest) => {
      const sent = structuredClone(params);
      carry('there', () => {
        // What was on its way when the link broke may have arrived.
        if (!open && world.random() < 0.5) return;
        runtime.answer(method, sent).then(
          (result) => reply({ id, result }),
          (error) => reply({ id, error }),
        );
      });
    };
    return { closed, send };
  }

  #wait(most: number): Promise<void> {
    return new Promise((resolve) => this.life.world.soon(resolve, this.globals, most));
  }
}

/** Pieces of so many seconds, so that a short life has several. */
function cutAfter(seconds: number): Cutter {
  let blocks: Uint8Array[] = [];
  function cut() {
    const pcm = blocks;
    blocks = [];
    return { pcm, ms: pcm.length * 1000 };
  }
  return {
    push(pcm) {
      if (pcm.length > 0) blocks.push(pcm);
      return blocks.length >= seconds ? cut() : undefined;
    },
    flush: () => (blocks.length > 0 ? cut() : undefined),
    rest: () => blocks,
  };
}
