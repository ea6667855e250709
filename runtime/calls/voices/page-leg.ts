import type { VoiceControl } from '../../../common/calls/call-constants.ts';
import type { Services } from '../../services.ts';
import type { CallSeat } from '../call-seat.ts';
import type { VoiceLeg } from './held-voice.ts';

/** The leg of a device that plays the sound in its page. */
export function pageLeg(
  { bus }: Pick<Services, 'bus'>,
  callId: string,
  { key, name }: Pick<CallSeat, 'key' | 'name'>,
): VoiceLeg {
  const tell = (event: VoiceControl) => bus.emit('calls.voiceControl', { callId, event });
  return {
    key,
    name,
    source: 'person-mic',
    cut: (on, agentId) => tell({ type: 'tamsel.output_cut', on, ...(agentId && { agentId }) }),
    renew: () => tell({ type: 'tamsel.voice_renew' }),
  };
}
