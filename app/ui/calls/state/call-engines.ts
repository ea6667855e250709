import { computed } from '@preact/signals';
import type { VoiceEngineId, VoiceOffer } from '../../../../common/records/voice-offer.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { settingsValue, updateSettings } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { callErrorText } from './call-errors.ts';

export interface CallEngines {
  engines: VoiceOffer[];
  /** What runs when the person picked none. */
  auto?: VoiceEngineId;
  expected?: VoiceEngineId;
  /** Why the free voice could not hear anybody. */
  deaf?: string;
  /** Why the list is not there. */
  note?: string;
}

/** Which of them speaks in a new call: the expected one, or else what the runtime takes by itself. */
export function nextVoice({ engines, auto, expected = auto }: CallEngines): VoiceEngineId | undefined {
  return engines.some(({ id, available }) => id === expected && available) ? expected : auto;
}

/** The voices that a call in this chat can have; no chat for a call of the company. */
export async function callEngines(conversationId = ''): Promise<CallEngines> {
  try {
    return await rpc.call('calls.engines', { conversationId });
  } catch (error) {
    return { engines: [], note: callErrorText(error) };
  }
}

/** None while the system chooses. */
export const chosenVoiceEngine = computed(() => {
  const engine = settingsValue.value?.voice.engine;
  return engine === 'auto' ? undefined : engine;
});

export async function setVoiceEngine(engine: VoiceEngineId | undefined): Promise<void> {
  await runOrNotify(() => updateSettings({ voice: { engine: engine ?? 'auto' } }), 'Voice not changed');
}
