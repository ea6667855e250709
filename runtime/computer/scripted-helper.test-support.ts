import type { HandsArgs, HandsOp, HandsResults } from '../../common/desktop/hands.ts';
import type { HelperCallOptions, HelperClient } from './helper/helper-client.ts';

type Answers = {
  [Op in HandsOp]?: HandsResults[Op] | ((args: HandsArgs[Op]) => HandsResults[Op] | Promise<HandsResults[Op]>);
};

const usual: Answers = {
  screens: [],
  windows: [],
  cursor: { x: 10, y: 10 },
  presence: { idleMs: 60_000 },
  path: { window: 7, title: 'Calc' },
  click: { window: 7, title: 'Calc' },
  move: {},
  scroll: {},
};

/** A desktop as a test tells it. An operation without an answer never answers, until its signal aborts. */
export class ScriptedHelper implements HelperClient {
  readonly calls: { op: HandsOp; args: object; inputMs?: number }[] = [];
  answers: Answers;

  constructor(answers: Answers = {}) {
    this.answers = { ...usual, ...answers };
  }

  get ops(): HandsOp[] {
    return this.calls.map(({ op }) => op);
  }

  async call<Op extends HandsOp>(
    op: Op,
    args: HandsArgs[Op],
    { signal, inputMs }: HelperCallOptions = {},
  ): Promise<HandsResults[Op]> {
    signal?.throwIfAborted();
    this.calls.push({ op, args, inputMs });
    const answer = this.answers[op];
    if (typeof answer === 'function') return answer(args) as HandsResults[Op];
    if (op in this.answers) return answer as HandsResults[Op];
    return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  }

  running(): boolean {
    return true;
  }

  async dispose(): Promise<void> {
    this.calls.push({ op: 'release', args: { disposed: true } });
  }
}
