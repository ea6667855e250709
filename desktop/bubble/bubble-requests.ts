import { readShellAddress, shellAddress } from '../../common/desktop/shell-addresses.ts';
import { tryParseJson } from '../../common/json.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import { uploadLimits } from '../../common/methods/files.ts';
import { mebibyte } from '../../common/sizes.ts';
import { secondMs } from '../../common/time/durations.ts';
import type { PageAnswer, PageRequest } from '../platform/shell.ts';
import type { Bubble } from './model/bubble.ts';
import { parseBubbleAction } from './model/bubble-action.ts';
import { Recording } from './model/recording.ts';
import { bubbleDocument } from './page/bubble-document.ts';

export const bubbleAddress = shellAddress('ot-file', 'float');
const longestBody = 16 * mebibyte;
/** What can still go along with a task: more than two and a half hours. */
const longestRecording = uploadLimits.totalBytes - mebibyte;
const mostTakes = 4;
/** The page sends what it records piece by piece. */
const pauseMs = 10 * secondMs;

/** Answers the bubble's page, and gathers what it records. */
export class BubbleRequests {
  readonly #takes = new Map<number, Recording>();
  #recordedAt = -Infinity;

  constructor(
    private readonly script: () => string,
    private readonly bar: () => Pick<Bubble, 'act'> | undefined,
  ) {}

  get isRecording(): boolean {
    return this.#takes.size > 0 && performance.now() - this.#recordedAt < pauseMs;
  }

  recording(take: number): Recording | undefined {
    const recording = this.#takes.get(take);
    // It is heard once; whoever wants it longer holds it.
    this.#takes.delete(take);
    return recording;
  }

  readonly serve = async ({ method, url, body = new Uint8Array() }: PageRequest): Promise<PageAnswer> => {
    const { scheme, host, path } = readShellAddress(url) ?? {};
    if (scheme !== 'ot-file' || host !== 'float') return { status: 404 };
    if (method === 'GET' && path === '/') {
      const headers = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' };
      return { status: 200, headers, body: bubbleDocument(this.script()) };
    }
    const take = Number(/^\/take\/(\d{1,16})$/.exec(path ?? '')?.[1]);
    if (method === 'DELETE' && take) {
      this.#takes.delete(take);
      return { status: 200 };
    }
    if (method !== 'POST') return { status: 404 };
    if (body.length > longestBody) return { status: 413 };
    if (take) return { status: this.#collect(take, Number(new URL(url).searchParams.get('at')), body) };
    return path === '/act' ? this.#act(body) : { status: 404 };
  };

  async #act(body: Uint8Array): Promise<PageAnswer> {
    const action = parseBubbleAction(tryParseJson(Buffer.from(body).toString()));
    const bar = this.bar();
    if (!action || !bar) return { status: action ? 503 : 400 };
    const view = await bar.act(action);
    return { status: 200, headers: { 'content-type': 'application/json' }, body: JSON.stringify(view) };
  }

  #collect(take: number, at: number, sound: Uint8Array): number {
    const recording = this.#takes.get(take) ?? new Recording();
    if (recording.bytes + sound.length > longestRecording) return 413;
    this.#takes.set(take, recording);
    this.#recordedAt = performance.now();
    keepNewest(this.#takes, mostTakes);
    // One whose answer was lost comes a second time.
    return recording.add(at, sound) || at + sound.length <= recording.bytes ? 200 : 409;
  }
}
