import { nextRound } from '../../../../machine/next-round.ts';

const sliceMs = 10;

/** For a long run of short steps: each call lets everything else in the runtime go on once it is time. */
export function pauses(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < sliceMs) return undefined;
    return nextRound().then(() => {
      since = performance.now();
    });
  };
}
