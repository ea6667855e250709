import { Worker } from 'node:worker_threads';
import type { ActArgs, HandsGuard, HandsOp, HandsRefusal, HandsResults } from '../../../common/desktop/hands.ts';
import { PendingCalls } from '../../../common/pending-calls.ts';
import type { NoHand } from '../hand/no-hand.ts';
import { Refusal } from '../refusal.ts';
import type { Target } from './eyes.ts';

export interface EyesQuestion {
  id: number;
  op: HandsOp | 'locate' | 'after' | 'stop';
  args: unknown;
  guard?: HandsGuard;
}

type Answer = { id: number; result: unknown } | { id: number; refusal: HandsRefusal };

const counts: Partial<Record<string, number>> = { click: 1, right_click: 1, double_click: 2 };

/** Reading a window or a picture takes long, and the hand must not wait for it. */
export class EyesThread {
  readonly #questions = new PendingCalls<undefined>();
  #worker?: Worker;

  ask(op: EyesQuestion['op'], args: unknown, guard?: HandsGuard): Promise<unknown> {
    const worker = this.wake();
    return this.#questions.call(
      (id) => worker.postMessage({ id: Number(id), op, args, guard } satisfies EyesQuestion),
      {
        meta: undefined,
      },
    );
  }

  wake(): Worker {
    this.#worker ??= this.#start();
    return this.#worker;
  }

  /** The eyes find the element, and for a click the hand goes there. */
  async act(args: ActArgs, guard: HandsGuard | undefined, hand: Pick<NoHand, 'path' | 'stops'>): Promise<unknown> {
    const count = counts[args.action];
    if (!count) return this.ask('act', args, guard);
    const since = hand.stops;
    const first = (await this.ask('locate', args, guard)) as Target;
    const way = args.path && endsIn(args.path.steps, first.rect) ? args.path.steps : [...first.at, 0];
    await hand.path({ steps: way, end: 'none' }, guard, since);
    // Under the pointer, or just by now, a window may have made room for something else.
    const { at, rect, window, rid } = (await this.ask('locate', args, guard)) as Target;
    const [x = at[0], y = at[1]] = endsIn(way, rect) ? way.slice(-3) : at;
    const button = args.action === 'right_click' ? 'right' : 'left';
    const press = { dwellMs: 20, pressMs: 20, gapMs: 60, ...args.path, end: 'click', count, button } as const;
    await hand.path({ ...press, steps: [x, y, 0], target: window }, guard, since);
    const after = (await this.ask('after', { ...args, hwnd: window, rid }, guard)) as HandsResults['act'];
    return { ...after, at: [x, y] };
  }

  #start(): Worker {
    const worker = new Worker(new URL('eyes-worker.js', import.meta.url));
    worker.on('message', (answer: Answer) => {
      if ('result' in answer) this.#questions.answer(answer.id, answer.result);
      else this.#questions.refuse(answer.id, new Refusal(answer.refusal.code, answer.refusal.message));
    });
    const ended = (error: Error) => {
      if (this.#worker === worker) this.#worker = undefined;
      this.#questions.close(error);
    };
    worker.on('error', ended);
    worker.on('exit', () => ended(new Error('Looking at the screen failed.')));
    return worker;
  }
}

function endsIn(steps: number[], [x, y, width, height]: Target['rect']): boolean {
  const [endX = 0, endY = 0] = steps.slice(-3);
  return endX >= x && endY >= y && endX < x + width && endY < y + height;
}
