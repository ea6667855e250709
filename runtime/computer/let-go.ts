import { answerWithin } from '../../common/time/answer-within.ts';
import type { HelperClient } from './helper/helper-client.ts';

const patienceMs = 1000;

/** Nothing stays held down: a helper that hangs makes room for one that lets go. */
export async function letGo(helper: HelperClient): Promise<void> {
  try {
    await answerWithin(patienceMs, helper.call('release', {}));
  } catch {
    await helper.dispose();
    await helper.call('release', {});
  }
}
