import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { rpc } from './rpc.ts';

const triesInARow = 3;

/**
 * Fetches code until it has come. What a restart or a short break has kept away is asked for again by itself, also
 * after `missing` was told that it may take a while.
 */
export function fetchCode<Code>(
  load: () => Promise<Code>,
  take: (code: Code) => void,
  missing: () => void = () => {},
): void {
  let tries = 0;
  const ask = () => load().then(take, again);

  function again(): void {
    const stop = rpc.onOpen(() => {
      stop();
      clearTimeout(timer);
      tries = 0;
      void ask();
    });
    // The files can fail while the link holds.
    const isWorthATry = rpc.isOpen && ++tries < triesInARow;
    if (!isWorthATry) missing();
    const next = () => {
      stop();
      void ask();
    };
    const timer = isWorthATry ? setTimeout(next, backoffDelay(tries, backoffTable.page)) : undefined;
  }

  void ask();
}
