import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isPaidAccount } from '../../../common/models/accounts/billing-class.ts';
import { paidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import { helperDeadline } from '../../../common/time/time-limit.ts';
import type { InputItem } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import type { RunnerOptions } from './book-helper-call.ts';
import { bookHelperCall } from './book-helper-call.ts';
import type { WordsBound } from './bound-words.ts';
import { entryAllowsListening, hearsAudio, listenOptions } from './listen-options.ts';
import { pastRefusedModels } from './past-refused-models.ts';
import { routeRuntimePrompt } from './route-runtime-prompt.ts';
import { runHelperCall } from './run-helper-call.ts';

export const noListenerText =
  'No connected model can listen to recordings. Connect one that hears audio in Settings › Models – for example Gemini (a Google API key or OpenRouter) or GPT-4o audio (an OpenAI API key); a local server works when its model hears audio.';
export const listeningWouldCost = 'listening to this recording would cost money beyond a plan';

interface ListenRequest {
  audio: InputItem;
  system: string;
  prompt: string;
  allowPaid?: boolean;
  /** Ids of models and accounts to leave out. */
  avoid?: string[];
  signal?: AbortSignal;
}

interface ListenAnswer {
  text: string;
  modelId: string;
  paid: boolean;
  costUsd?: number;
}

/** Has a model listen to a recording. No second one is asked that would have to be paid again. */
export function listenRunner(services: Services, options: RunnerOptions) {
  return async (request: ListenRequest): Promise<ListenAnswer> => {
    const { audio, system, prompt, signal } = request;
    const { route, account, result } = await pastRefusedModels(async () => {
      const routed = await routeListener(services, request, options.bound);
      const { entry } = routed;
      const answer = await runHelperCall(
        services,
        entry.engine === 'codex' || entry.engine === 'acp' ? entry.engine : 'compatible',
        { account: routed.account, model: entry.model, effort: routed.route.effort },
        { system, input: [{ type: 'text', text: prompt }, audio], signal: helperDeadline(options.timeoutMs, signal) },
      );
      return { ...routed, result: answer };
    });
    const { modelId } = route;
    const { text, stop, error, usage } = result;
    if (usage) bookHelperCall(services, options, 'listen', { account, route, usage });
    const cost: Omit<ListenAnswer, 'text'> = dropUndefined({
      modelId,
      paid: isPaidAccount(account),
      costUsd: usage?.costUsd,
    });
    if (stop === 'done') return { text, ...cost };
    const billed = usage !== undefined && usage.inputTokens + usage.outputTokens > 0;
    throw new OstrelError(
      stop === 'interrupted' ? 'cancelled' : (error?.code ?? 'internal'),
      error?.message ?? 'The model could not listen to the recording.',
      { retryAfterMs: error?.retryAfterMs, details: { ...error?.details, ...cost, billed } },
    );
  };
}

async function routeListener(services: Services, { allowPaid, avoid = [] }: ListenRequest, bound: WordsBound) {
  const { accounts, catalog } = services;
  const noListener = () => new OstrelError('unavailable', noListenerText, { details: { setup: true } });
  const { models, paid, free, mayPay, scoped = [] } = listenOptions(services);
  if (models.length === 0) throw noListener();
  if (!free && paid.length > 0 && !mayPay) throw paidUseOffError(listeningWouldCost, { purpose: 'listening' });

  const deaf = catalog.list().filter((model) => !models.includes(model));
  const exclude = [...[...deaf, ...(allowPaid ? [] : paid)].map(({ id }) => id), ...avoid, ...scoped];
  const route = await routeRuntimePrompt(services, 'listen', { ...bound, exclude, needs: { listens: true } });
  const { accountId, modelId } = route;
  const [account, entry] = [accounts.get(accountId), catalog.get(modelId)];
  if (!account || !entry || !hearsAudio(entry) || !entryAllowsListening(services, accountId, entry)) throw noListener();
  if (isPaidAccount(account) && !allowPaid) {
    const details = { purpose: 'listening', cause: 'pay_per_use', accountId, modelId, paid: false, billed: false };
    throw paidUseOffError(listeningWouldCost, details);
  }
  return { route, account, entry };
}
