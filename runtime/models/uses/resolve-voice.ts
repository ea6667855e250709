import { realtimeOff } from '../../../common/models/routing-choice.ts';
import type { ModelUseEntry } from '../../../common/records/model-use-entry.ts';
import { realtimeRoute } from '../../calls/voices/realtime-route.ts';
import type { Services } from '../../services.ts';
import type { Resolution } from './model-uses-report.ts';
import type { ChoiceFacts } from './use-choices.ts';

/** What speaks in a call: a realtime model, or this PC. */
export function resolveVoice(services: Services, stored: string, { connectionOf }: ChoiceFacts): Resolution {
  const thisPc = true;
  if (realtimeOff(services.settings.get())) return { kind: 'this-pc', thisPc };
  const route = realtimeRoute(services);
  const ids = route ? [route.account.id, route.account.provider].map((owner) => `${owner}:${route.model}`) : [];
  const gone = stored === 'auto' || ids.includes(stored) ? undefined : stored;
  if (!route) return { kind: 'this-pc', thisPc, gone };
  const { account, model } = route;
  return {
    kind: 'model',
    thisPc,
    accountId: account.id,
    modelId: `${connectionOf(account)}:${model}`,
    name: model,
    gone,
  };
}

/** A call on this PC is heard and spoken by what serves those two uses. */
export function nameVoiceOfThisPc(entries: ModelUseEntry[]): ModelUseEntry[] {
  const [stt, tts] = (['stt', 'tts'] as const).map((use) =>
    entries.find((entry) => entry.use === use && entry.kind !== 'none' && entry.kind !== 'off'),
  );
  const name = [stt, tts].flatMap((entry) => entry?.name ?? []).join(' + ');
  const modelId = stt?.kind === 'plan' || stt?.kind === 'this-pc' ? stt.modelId : undefined;
  return entries.map((entry) =>
    entry.use === 'voice' && entry.kind === 'this-pc'
      ? { ...entry, ...(name && { name }), ...(modelId && { modelId }) }
      : entry,
  );
}
