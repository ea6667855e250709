import type { ModelUseEntry } from '../../../common/records/model-use-entry.ts';
import { voiceEngineLabels } from '../../../common/records/voice-offer.ts';
import type { Services } from '../../services.ts';
import { realtimeRoute } from '../voices/realtime-route.ts';
import { voiceCandidates } from '../voices/voice-candidates.ts';
import type { Resolution } from './model-uses-report.ts';
import type { ChoiceFacts } from './use-choices.ts';

/** What speaks in the next call: a live voice, or this PC. */
export function resolveVoice(services: Services, stored: string, { connectionOf }: ChoiceFacts): Resolution {
  const route = realtimeRoute(services);
  const ids = route ? [route.account.id, route.account.provider].map((owner) => `${owner}:${route.model}`) : [];
  const gone = ['auto', 'local', ...ids].includes(stored) ? undefined : stored;
  const next = voiceCandidates(services, []).find(({ offer }) => offer.available);
  if (!next?.account) return { kind: 'this-pc', thisPc: true, gone };
  const { account, offer } = next;
  const { model } = offer;
  const isPlan = offer.paid === 'plan';
  return {
    kind: isPlan ? 'plan' : 'model',
    thisPc: true,
    accountId: account.id,
    gone,
    modelId: `${connectionOf(account)}:${model}`,
    name: isPlan ? voiceEngineLabels[offer.id] : model,
  };
}

/** A call on this PC is heard and spoken by what serves those two uses, and waits for the step that one of them needs. */
export function voiceOfThisPc(entries: ModelUseEntry[]): ModelUseEntry[] {
  const both = entries.filter(({ use, kind }) => (use === 'stt' || use === 'tts') && kind !== 'off');
  const serving = both.filter(({ kind }) => kind !== 'none');
  const name = serving.flatMap((entry) => entry.name ?? []).join(' + ');
  const hearing = serving.find(({ use, kind }) => use === 'stt' && kind !== 'model');
  const waiting = both.find(({ state }) => state === 'setup');
  return entries.map((entry) =>
    entry.use === 'voice' && entry.kind === 'this-pc'
      ? {
          ...entry,
          ...(name && { name }),
          ...(hearing?.modelId && { modelId: hearing.modelId }),
          ...(waiting && { state: 'setup', action: waiting.action, note: waiting.note }),
        }
      : entry,
  );
}
