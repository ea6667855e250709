// Sees and operates this PC's screen for the runtime, which asks it in JSON lines. It is a process of its own: whatever
// hangs or fails here takes nothing else with it.
import { createInterface } from 'node:readline';
import { type HandsArgs, type HandsGuard, type HandsOp, handsProtocol } from '../../common/desktop/hands.ts';
import { asObject, tryParseJson } from '../../common/json.ts';
import { EyesThread } from './eyes/eyes-thread.ts';
import { Hand } from './hand/hand.ts';
import { type NoHand, noHand } from './hand/no-hand.ts';
import { refusalOf } from './refusal.ts';

interface Request<Op extends HandsOp = HandsOp> {
  id: number;
  op: Op;
  args: HandsArgs[Op];
  guard?: HandsGuard;
}

const { env } = process;
const display = env.DISPLAY;
if (!display) throw new Error('There is no X11 screen here.');
const hand: Hand | NoHand = env.XDG_SESSION_TYPE === 'wayland' ? noHand : await Hand.on(display);
const eyes = new EyesThread();
// Some programs ask at their start only whether anybody wants to hear of their windows.
eyes.wake();
/** A large picture is hard work, and nothing else waits for it. */
const camera = new EyesThread();

const byHand: { [Op in HandsOp]?: (args: HandsArgs[Op], guard?: HandsGuard) => unknown } = {
  presence: () => hand.presence(),
  cursor: () => hand.cursor(),
  release: () => {
    void eyes.ask('stop', {}).catch(() => {});
    return hand.release();
  },
  click: (args, guard) => hand.click(args, guard),
  move: (args, guard) => hand.move(args, guard),
  scroll: (args, guard) => hand.scroll(args, guard),
  path: (args, guard) => hand.path(args, guard),
  type: (args, guard) => hand.type(args, guard),
  key: (args, guard) => hand.key(args, guard),
  act: (args, guard) => eyes.act(args, guard, hand),
  screenshot: (args, guard) => camera.ask('screenshot', args, guard),
};

async function answer(request: Request): Promise<void> {
  const { id, op, args, guard } = request;
  const work = byHand[op] as ((args: unknown, guard?: HandsGuard) => unknown) | undefined;
  try {
    const result = await (work ? work(args, guard) : eyes.ask(op, args, guard));
    say({ id, ok: true, result });
  } catch (error) {
    say({ id, ok: false, error: refusalOf(error) });
  }
}

function say(line: object): void {
  process.stdout.write(`${JSON.stringify(line)}\n`);
}

async function end(): Promise<void> {
  await hand.close().catch(() => {});
  process.exit(0);
}

const lines = createInterface({ input: process.stdin });
lines.on('line', (line) => {
  const { id, op, args, guard } = asObject(tryParseJson(line));
  if (typeof id === 'number' && typeof op === 'string') void answer({ id, op, args: asObject(args), guard } as Request);
});
// The runtime has ended, well or badly.
lines.on('close', () => void end());
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => void end());
process.stdout.on('error', () => void end());
if (hand instanceof Hand) hand.desk.onGone(() => process.exit(1));
say({ ready: true, protocol: handsProtocol, pid: process.pid, dpiAware: true });
