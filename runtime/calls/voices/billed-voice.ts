import type { Services } from '../../services.ts';
import { ConnectionBill } from './connection-bill.ts';
import type { VoiceCandidate, VoiceEngine, VoiceEvents } from './voice-engine.ts';

/** The voice books the seconds of each of its connections, when its provider takes money for them. */
export function billedVoice(
  services: Pick<Services, 'spend' | 'clock' | 'log'>,
  engine: VoiceEngine,
  { offer: { perMinuteUsd } }: VoiceCandidate,
  agentId: string,
): VoiceEngine {
  if (!perMinuteUsd) return engine;
  return {
    id: engine.id,
    async open(config, events, legs, signal) {
      let bill: ConnectionBill | undefined;
      const closed = (reason?: string) => {
        bill?.end();
        events.closed(reason);
      };
      const watched = new Proxy(events, {
        get: (target, name: keyof VoiceEvents) => (name === 'closed' ? closed : target[name].bind(target)),
      });
      const opened = await engine.open(config, watched, legs, signal);
      bill = new ConnectionBill(services, { agentId, perMinuteUsd, booked: (use) => events.usage(use) });
      return opened;
    },
  };
}
