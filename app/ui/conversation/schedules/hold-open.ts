import { rpc } from '../../foundation/link/rpc.ts';

const repeatMs = 120_000;

/** While it is being changed, it does not go out. Gives the function that lets it. */
export function holdOpen(id: string): () => void {
  const tell = (open: boolean) => void rpc.call('schedules.update', { id, open }).catch(() => {});
  tell(true);
  const repeat = setInterval(tell, repeatMs, true);
  return () => {
    clearInterval(repeat);
    tell(false);
  };
}
