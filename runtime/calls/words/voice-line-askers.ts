import type { MessageMeta } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { behindAgain, behindNext } from '../../turns/input/answered-line.ts';

/**
 * Who asked, besides the owner, for what a voice says in its next line. No turn writes that: it goes on with what was said
 * last, and tells what agents gave it since, or asks again what it had asked for others before. So a "yes" to it is known for
 * what it answers.
 */
export function voiceLineAskers(
  services: Services,
  { chatId, callId }: { chatId: string; callId: string },
  text: string,
): Pick<MessageMeta, 'behind'> {
  const toldFor = services.calls.live.hub.get(callId)?.toldFor;
  const again = behindAgain(services, chatId, text);
  const behind = [...new Set([...behindNext(services, chatId), ...(toldFor ?? []), ...again])];
  toldFor?.clear();
  return behind.length > 0 ? { behind } : {};
}
