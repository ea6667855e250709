import { OstrelError } from '../../../../common/errors.ts';
import { isPaidAccount } from '../../../../common/models/accounts/billing-class.ts';
import { paidUseOffError } from '../../../../common/models/accounts/paid-use.ts';
import type { ModelUse } from '../../../../common/models/model-uses.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Services } from '../../../services.ts';
import type { MediaAdapter } from '../adapters/media-adapter.ts';
import { mediaAdapterFor } from '../adapters/media-adapter-for.ts';
import { isRetiredSpeechModel, retiredSpeechError } from '../adapters/open-ai-media-adapter.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import { generationKinds } from '../generation-kinds.ts';
import { fallbackUnavailable } from '../http/error-marks.ts';
import type { MediaRouteResult } from './media-route.ts';
import { mediaRoute } from './media-route.ts';

/** A model on an account, with the adapter that speaks to its provider. */
export interface GenerationTarget {
  kind: GenerationKind;
  account: Account;
  /** The provider's name for it. */
  model: string;
  modelId: string;
  paid: boolean;
  adapter: MediaAdapter;
  /** The person picked it in Settings. */
  chosen: boolean;
}

/** `notSetUp`: there is no model at all, as opposed to one that is out of reach. */
type NoTarget = { target?: undefined; error: OstrelError; off?: true; notSetUp?: true };

export function generationTarget(
  services: Services,
  kind: GenerationKind,
  key: ModelUse = kind,
  atHome = false,
): { target: GenerationTarget } | NoTarget {
  const route = mediaRoute(services, generationKinds[kind].use, key, atHome);
  if (!route.choice) return whyNoChoice(kind, route);

  const { what, noun, where, keys } = generationKinds[kind];
  const job = what.toLowerCase();
  const { accountId, model, modelId, source } = route.choice;
  const account = services.accounts.get(accountId);
  if (!account?.enabled)
    return {
      error: fallbackUnavailable(`The ${job} account is not available. Turn it on or connect another one (${where}).`),
    };
  const adapter = mediaAdapterFor(account.provider);
  if (!adapter)
    return { error: new OstrelError('bad_request', `This account offers no ${job} endpoint: ${keys} (${where}).`) };
  if (!adapter.kinds(model).includes(kind))
    return { error: fallbackUnavailable(`${modelId} makes no ${noun} through this provider: ${keys} (${where}).`) };
  if (kind === 'speech' && isRetiredSpeechModel(account.provider, model, services.clock.now()))
    return { error: retiredSpeechError(modelId, where) };
  return {
    target: { kind, account, model, modelId, adapter, paid: isPaidAccount(account), chosen: source === 'settings' },
  };
}

function whyNoChoice(
  kind: GenerationKind,
  { off, locked, settingLocked, settingUnavailable }: MediaRouteResult,
): NoTarget {
  const { what, noun, where, keys } = generationKinds[kind];
  const job = what.toLowerCase();
  if (off) return { error: new OstrelError('unavailable', `${what} is turned off (${where}).`), off };
  if (locked) {
    const which = settingLocked ? 'the model chosen in Settings' : `every ${job} model here`;
    const reason = `${which} runs only on an account billed per use, so no ${noun} can be made (${where})`;
    return { error: paidUseOffError(reason, { purpose: job, fallback: true }) };
  }
  if (settingUnavailable) {
    return {
      error: fallbackUnavailable(
        `The chosen ${job} model is not available. Connect its account again or choose another one (${where}).`,
      ),
    };
  }
  return {
    error: new OstrelError('unavailable', `${what} is not set up: ${keys} (Settings › Models).`),
    notSetUp: true,
  };
}
