import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { listen, together } from '../../controls/listen.ts';

/** Polls ever more rarely while `poll` finds no change, and not at all while the page is hidden. */
export function pollWithBackoff(poll: () => Promise<boolean>): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let unchanged = 0;
  let stopped = false;

  function arm(): void {
    if (stopped || timer !== undefined || document.hidden) return;
    timer = setTimeout(run, backoffDelay(unchanged + 1, backoffTable.page));
  }

  async function run(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    if (document.hidden) return;
    unchanged = (await poll().catch(() => false)) ? 0 : unchanged + 1;
    arm();
  }

  arm();
  return together(listen(document, 'visibilitychange', run), () => {
    stopped = true;
    clearTimeout(timer);
  });
}
