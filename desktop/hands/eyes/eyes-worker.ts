import { parentPort } from 'node:worker_threads';
import type { ActArgs, HandsGuard } from '../../../common/desktop/hands.ts';
import { refusalOf } from '../refusal.ts';
import { Eyes, type EyesOps } from './eyes.ts';
import type { EyesQuestion } from './eyes-thread.ts';

const eyes = Eyes.on(process.env.DISPLAY ?? '', process.env);
// Each question fails with the reason.
eyes.catch(() => {});

parentPort?.on('message', async ({ id, op, args, guard }: EyesQuestion) => {
  try {
    parentPort?.postMessage({ id, result: await answer(await eyes, op, args, guard) });
  } catch (error) {
    parentPort?.postMessage({ id, refusal: refusalOf(error) });
  }
});

async function answer(eyes: Eyes, op: EyesQuestion['op'], args: unknown, guard?: HandsGuard): Promise<unknown> {
  if (op === 'stop') return eyes.stop();
  if (op === 'locate') return eyes.locate(args as ActArgs, guard);
  if (op === 'after') {
    const { rid, ...act } = args as ActArgs & { rid: string };
    return eyes.after(rid, act);
  }
  return eyes.look(op as keyof EyesOps, args as never, guard);
}
