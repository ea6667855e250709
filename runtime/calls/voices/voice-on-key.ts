import { OstrelError } from '../../../common/errors.ts';
import { watchKey } from '../../models/accounts/keys/watch-key.ts';
import type { Services } from '../../services.ts';
import type { VoiceEngine } from './voice-engine.ts';

/** The voice ends when the key that it works with is deleted, or another one. */
export function voiceOnKey(
  services: Pick<Services, 'secrets' | 'accounts'>,
  engine: VoiceEngine,
  accountId: string,
): VoiceEngine {
  return async (config, events, offer, signal) => {
    let why: string | undefined;
    let end = () => {};
    const endWatch = watchKey(services, accountId, (how) => {
      why ??= `Its API key was ${how}`;
      end();
    });
    const closed = (reason?: string) => {
      endWatch();
      events.closed(reason);
    };
    const opened = await engine(config, { ...events, closed }, offer, signal).catch((error) => {
      endWatch();
      throw error;
    });
    end = () => {
      closed(why);
      opened.session.close();
    };
    if (!why) return opened;
    endWatch();
    opened.session.close();
    throw new OstrelError('unavailable', why);
  };
}
