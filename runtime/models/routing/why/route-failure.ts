import { OstrelError } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { coolingState, hasRefusedKey, isOutOfReach, lacksCredit } from '../../../../common/models/accounts/blocked.ts';
import { creditWords } from '../../../../common/models/accounts/credit-words.ts';
import { paidUseOffError } from '../../../../common/models/accounts/paid-use.ts';
import { closedAccount, silentService } from '../../../../common/models/accounts/why-none-runs.ts';
import { categoryWords } from '../../../../common/models/work-categories.ts';
import { waitReason } from '../../../../common/org/line-waits.ts';
import type { Account } from '../../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../../common/records/catalog-model.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import { personZone } from '../../../storage/person-zone.ts';
import type { Weighing } from '../ladder/weighing.ts';
import type { AccountAccess } from '../pool/account-access.ts';
import type { Capability } from '../pool/candidate-pool.ts';
import { earliestBlock, earliestFreeRun, earliestUnblock, shortPause } from './waits.ts';

export const noModelText = 'No model is connected. Add an account in Settings → Models.';

const lackingTexts: Record<Capability, string> = {
  vision: 'No connected model can read images.',
  computerUse: 'No connected model supports computer use.',
  structured: 'No connected model supports structured answers.',
};

const maxGroups = 4;
const maxLabels = 3;
const problemOrder = [
  'not reachable',
  'signed out',
  'with a refused key',
  'without credit',
  'at its spending limit',
  'failing',
  'not running',
  'switched off',
];

/** Waiting does not help: somebody has to set something up. */
export function setupError(message: string, details?: JsonObject): OstrelError {
  return new OstrelError('unavailable', message, { details: { ...details, setup: true } });
}

/** Nothing is offered. What a connected account lacks, or its service refuses, says more than that. */
export function noModelError(accounts: readonly Account[], models: readonly CatalogModel[]): OstrelError {
  const silent = silentService(accounts);
  const refused = models.find((model) => model.refused);
  const [refusal] = Object.values(refused?.refused ?? {});
  const empty = accounts.find(({ enabled, state, checkMessage }) => enabled && state === 'error' && checkMessage);
  const closed = closedAccount(accounts);
  const why =
    (silent && `${waitReason(silent.cause, silent)}.`) ??
    (refused && `${refused.name} cannot run now: ${refusal}.`) ??
    (empty && `${empty.label}: ${empty.checkMessage}`) ??
    (closed && `${waitReason(closed.cause, closed)}.`);
  return new OstrelError('unavailable', why ?? noModelText);
}

/** Names the first demand that left no model. */
export function routeFailure(weighing: Weighing): OstrelError {
  const { pool, request, scoring } = weighing;
  const { connected, capable, suitable, bounded } = pool.sets();
  if (connected.length === 0) {
    return request.exclude?.length
      ? new OstrelError('unavailable', 'No other model is available right now.')
      : noModelError(pool.access.accounts, pool.index.models);
  }
  if (capable.length === 0) {
    const need = (Object.keys(lackingTexts) as Capability[]).find((name) => request.needs?.[name]) ?? 'vision';
    return setupError(lackingTexts[need], { need });
  }
  if (suitable.length === 0)
    return setupError(`No connected model is suitable for ${categoryWords(scoring.category)}.`);
  if (bounded.length === 0) return setupError(`No connected model fits the model policy of ${request.agent.name}.`);
  return noAccountError(weighing, bounded);
}

function noAccountError({ pool: { access }, services }: Weighing, models: CatalogModel[]): OstrelError {
  const { now } = access;
  const summary = accountsSummary(access, models, personZone(services));
  const locked = models.flatMap((model) => access.lockedFor(model));
  if (locked[0]) {
    const quotaWait = locked.some(({ account, cause }) => !account.credits && cause.startsWith('extra_usage'));
    return paidUseOffError(
      `no plan or local model can run this now${summary && ` (${summary})`}`,
      { purpose: 'turn', cause: locked[0].cause, ...(quotaWait && { quotaWait }) },
      (earliestFreeRun(access, models) ?? now) - now,
    );
  }
  const block = earliestUnblock(access, models);
  const general =
    block && shortPause(block, now)
      ? 'Every account that can run a suitable model is paused for a few minutes after a provider error.'
      : 'Every account that can run a suitable model is limited right now.';
  return new OstrelError('unavailable', summary || general, {
    retryAfterMs: block && block.until - now,
  });
}

/** `place` sorts: waits by their end, and after them the problems. */
interface Trouble {
  text: string;
  place: [kind: number, order: number];
}

/** "Work, Home used up until 14:00 · Ollama not running". Empty when no account is in trouble. */
function accountsSummary({ accounts, now }: AccountAccess, models: readonly CatalogModel[], zone: string): string {
  const groups = new Map<string, Trouble & { labels: string[] }>();
  for (const account of accounts) {
    const trouble = problemOf(account) ?? waitOf(account, models, now, zone);
    if (!trouble) continue;
    const group = groups.get(trouble.text) ?? { ...trouble, labels: [] };
    group.labels.push(firstChars(account.label.trim() || account.provider, 32));
    groups.set(trouble.text, group);
  }
  const ordered = [...groups.values()].sort((a, b) => a.place[0] - b.place[0] || a.place[1] - b.place[1]);
  const shown = ordered.slice(0, maxGroups).map(({ labels, text }) => {
    const more = labels.length > maxLabels ? ` +${labels.length - maxLabels}` : '';
    return `${labels.slice(0, maxLabels).join(', ')}${more} ${text}`;
  });
  const rest = ordered.slice(maxGroups).flatMap(({ labels }) => labels).length;
  return [...shown, ...(rest > 0 ? [`+${rest} more`] : [])].join(' · ');
}

function problemOf(account: Account): Trouble | undefined {
  const { enabled, state, checkMessage } = account;
  const problem = (word: string, detail?: string): Trouble => ({
    text: detail ? `${word}: ${detail}` : word,
    place: [1, problemOrder.indexOf(word)],
  });
  if (!enabled || state === 'disabled') return problem('switched off');
  if (hasRefusedKey(account)) return problem('with a refused key');
  if (state === 'needs_login') return problem('signed out');
  if (state === 'error') return problem('failing', checkMessage?.replace(/\.$/, ''));
  if (isOutOfReach(account)) return problem('not reachable');
  if (state === 'cooling' && lacksCredit(account)) return problem(creditWords(account, '').state);
  return state === 'unreachable' ? problem('not running') : undefined;
}

function waitOf(account: Account, models: readonly CatalogModel[], now: number, zone: string): Trouble | undefined {
  const blocks = models
    .filter((model) => accountServes(account, model))
    .map(({ model }) => coolingState(account, now, model));
  const block = blocks.includes(undefined) ? undefined : earliestBlock(blocks);
  if (!block) return undefined;
  const word = shortPause(block, now) ? 'paused' : 'used up';
  return { text: `${word} until ${timeOrDayTime(block.until, zone, now)}`, place: [0, block.until] };
}
