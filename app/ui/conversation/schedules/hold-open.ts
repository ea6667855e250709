import { rpc } from '../../foundation/link/rpc.ts';

const repeatMs = 120_000;
/** Somebody who leaves it open for longer has forgotten it, and it would never go out. */
const longestMs = 3_600_000;

/** While it is being changed, it does not go out. Gives the function that lets it. */
export function holdOpen(id: string): () => void {
  const tell = (open: boolean) => void rpc.call('schedules.update', { id, open }).catch(() => {});
  tell(true);
  const repeat = setInterval(tell, repeatMs, true);
  const forget = setTimeout(() => clearInterval(repeat), longestMs);
  return () => {
    clearInterval(repeat);
    clearTimeout(forget);
    tell(false);
  };
}
