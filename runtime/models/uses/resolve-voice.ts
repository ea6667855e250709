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
