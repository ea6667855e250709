import { setTimeout as sleep } from 'node:timers/promises';
import type { HelperClient } from './helper/helper-client.ts';

const patienceMs = 1000;

/** Nothing stays held down: a helper that hangs makes room for one that lets go. */
export async function letGo(helper: HelperClient): Promise<void> {
  const released = helper.call('release', {}).then(() => true);
  const answered = await Promise.race([released, sleep(patienceMs, false, { ref: false })]).catch(() => false);
  if (answered) return;
  await helper.dispose();
  await helper.call('release', {});
}
