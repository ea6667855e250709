import { sttViaPlan } from '../../../common/models/routing-choice.ts';
import { planLoginAccount } from '../../media/hearing/plan-login.ts';
import { leadingLogin, listenerReady } from '../../media/hearing/stt-ways.ts';
import { mediaRoute } from '../../media/making/routes/media-route.ts';
import type { Services } from '../../services.ts';
import { firstUsable } from '../abilities/ability-facts.ts';
import { listenOptions } from '../helper-calls/listen-options.ts';
import type { Resolution } from './model-uses-report.ts';
import type { ChoiceFacts } from './use-choices.ts';

const planName = 'ChatGPT dictation';
const codexHereNote =
  'Codex is signed in on this PC – Use it under the plans above and dictation goes through the ChatGPT plan';

/** What hears a recording first. */
export function resolveStt(services: Services, stored: string, facts: ChoiceFacts): Resolution {
  const thisPc = facts.speaksLocally;
  const plan = sttViaPlan(services.settings.get().routing) && planLoginAccount(services);
  if (plan) return { kind: 'plan', thisPc, accountId: plan.id, modelId: 'codex', name: planName };
  const way = leadingLogin(services, listenerReady(services));
  if (way) return { kind: 'plan', thisPc, accountId: way.account.id, modelId: way.login.value, name: way.login.label };
  const offers = services.accounts.found.lastDetection()?.found ?? [];
  const codexHere = offers.some(
    ({ provider, where, declined }) => provider === 'codex' && where === 'this-pc' && !declined,
  );
  return {
    ...withoutPlan(services, stored, facts),
    thisPc,
    ...(stored === 'auto' && codexHere && { note: codexHereNote }),
    ...(stored === 'codex' && { gone: planName }),
  };
}

function withoutPlan(services: Services, stored: string, { speaksLocally }: ChoiceFacts): Resolution {
  const local = speaksLocally && services.localSpeech.sttModel();
  if (local) return { kind: 'this-pc', modelId: local.id, name: local.label };
  // With this choice no provider is asked.
  if (stored === 'local') return { kind: 'none' };
  const { choice, settingUnavailable } = mediaRoute(services, 'stt');
  const gone = settingUnavailable ? stored : undefined;
  if (choice) {
    const { accountId, modelId, model } = choice;
    return { kind: 'model', accountId, modelId, name: services.catalog.get(modelId)?.name ?? model, gone };
  }
  const listener = firstUsable(services, listenOptions(services).models);
  if (!listener) return { kind: 'none', gone };
  return { kind: 'model', accountId: listener.account.id, modelId: listener.model.id, name: listener.model.name, gone };
}
