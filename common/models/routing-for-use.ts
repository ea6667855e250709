import type { ModelUse } from './model-uses.ts';
import { functionOfUse } from './model-uses.ts';
import type { SpeechModelOffer } from './speech-model-offers.ts';

/** What a pick changes in the settings. `download`, a local speech model to fetch, is no setting. */
interface UsePatch {
  routing: Partial<Record<ModelUse, string>>;
  voice?: { engine?: 'auto'; realtime?: 'auto' | 'off'; localStt?: string; localTts?: string };
  download?: string;
}

type LocalModel = Pick<SpeechModelOffer, 'id' | 'purpose' | 'installed'>;

export function routingForUse(use: ModelUse, value: string, localModels: readonly LocalModel[]): UsePatch {
  const purpose = use === 'voice' ? 'stt' : functionOfUse(use);
  const local = localModels.find((model) => model.id === value && model.purpose === purpose);
  if (use === 'voice') {
    // Picking a way to hear means a call on this PC.
    const hearing = local || value === 'codex' ? routingForUse('stt', value, localModels) : undefined;
    const voice = hearing ? 'local' : value;
    return {
      ...hearing,
      routing: { ...hearing?.routing, voice },
      // A voice that was picked for calls before would speak all the same.
      voice: { ...hearing?.voice, engine: 'auto', realtime: voice === 'local' ? 'off' : 'auto' },
    };
  }
  if (local) {
    const chosen = { voice: use === 'stt' ? { localStt: local.id } : { localTts: local.id } };
    return { routing: { [use]: 'local' }, ...(local.installed ? chosen : { download: local.id }) };
  }
  const leavesThisPc = use === 'stt' && !['auto', 'codex', 'local'].includes(value);
  return { routing: { [use]: value }, ...(leavesThisPc && { voice: { localStt: '' } }) };
}
