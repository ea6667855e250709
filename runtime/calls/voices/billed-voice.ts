import type { Services } from '../../services.ts';
import { ConnectionBill } from './connection-bill.ts';
import type { VoicePlan } from './held-voice.ts';
import type { VoiceEngine } from './voice-engine.ts';

/** The voice books the seconds of each of its connections, when its provider takes money for them, and its call says so. */
export function billedVoice(
  services: Pick<Services, 'spend' | 'clock' | 'log' | 'calls'>,
  engine: VoiceEngine,
  { callId, agentId, candidate }: Pick<VoicePlan, 'callId' | 'agentId' | 'candidate'>,
): VoiceEngine {
  const { perMinuteUsd } = candidate.offer;
  if (!perMinuteUsd) return engine;
  return async (config, events, offer, signal) => {
    let bill: ConnectionBill | undefined;
    const closed = (reason?: string) => {
      bill?.end();
      events.closed(reason);
    };
    const opened = await engine(config, { ...events, closed }, offer, signal);
    const booked = (costUsd: number) => services.calls.log.addToShare(callId, { costUsd });
    bill = new ConnectionBill(services, { agentId, perMinuteUsd, booked });
    return opened;
  };
}
