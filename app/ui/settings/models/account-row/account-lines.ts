import { isPaidApiAccount } from '../../../../../common/models/accounts/billing-class.ts';
import { isOutOfReach, lacksCredit } from '../../../../../common/models/accounts/blocked.ts';
import { creditWords } from '../../../../../common/models/accounts/credit-words.ts';
import { fullWindowsReset } from '../../../../../common/models/accounts/usage-windows.ts';
import { isCliProvider } from '../../../../../common/models/coding-agents.ts';
import { catalogueEntryOf, mayBeOwnServer } from '../../../../../common/models/provider-catalog.ts';
import { isLocalProvider, providerName } from '../../../../../common/models/providers.ts';
import type { Account, AccountHold } from '../../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../../common/records/catalog-model.ts';
import { capitalized, countOf } from '../../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import { comingTime } from '../../../controls/time-texts.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { quotaLines } from '../accounts/limit-readings.ts';
import { isWatchedPlan, planLabel } from '../accounts/plans.ts';

const maxRefusedLines = 3;
const qwenTokenPlanHosts = ['dashscope-intl.aliyuncs.com', 'dashscope.aliyuncs.com'];

export function modelsOfAccount({ id, enabled, state }: Account, models: readonly CatalogModel[]): CatalogModel[] {
  if (enabled && state === 'unreachable') return [];
  return models
    .filter((model) => model.accounts.includes(id) && !model.refused?.[id])
    .sort((a, b) => a.name.localeCompare(b.name, 'en', { numeric: true }));
}

/** The account is connected, and yet these cannot run on it. */
export function refusedLines({ id, enabled }: Account, models: readonly CatalogModel[]): string[] {
  const refused = enabled ? models.filter((model) => model.refused?.[id]) : [];
  const more = refused.length - maxRefusedLines;
  const lines = refused.slice(0, maxRefusedLines).map((model) => `${model.name}: ${model.refused?.[id]}.`);
  return more > 0 ? [...lines, `${countOf(more, 'more model')} refused`] : lines;
}

interface LineFacts {
  title: string;
  modelCount: number;
  signInFailure?: string;
  now: number;
}

/** The lines under an account's title. */
export function accountLines(account: Account, facts: LineFacts): string[] {
  const { email, enabled, state, hold } = account;
  const service = catalogueEntryOf(account)?.name ?? providerName(account.provider);
  return [
    email && `Login: ${email}`,
    hintLine(account, service, facts),
    !enabled && hold?.reason === 'billing' && billingText(hold),
    lacksCredit(account) && unpaidText(account),
    state === 'needs_login' && facts.signInFailure,
    mayBeOwnServer(account) &&
      account.ownServer &&
      'Your own server: what agents on its models are told stays on your servers and PCs',
    enabled && state === 'unreachable' && unreachableText(account, service),
    enabled && state === 'error' && account.checkMessage,
    ...(isWatchedPlan(account) ? [] : quotaLines(account.limits, facts.now)),
    account.credits &&
      canHoldCredits(account) &&
      'Prepaid credits from a plan – used like a plan, before paying keys; they expire monthly',
    isQwenTokenPlan(account) &&
      'Alibaba Qwen Token Plan covers agent tools such as Tamsel; direct API calls are excluded from its Personal plan',
  ].flatMap((line) => line || []);
}

export function canHoldCredits(account: Account): boolean {
  return account.auth !== 'cli' && isPaidApiAccount(account);
}

function hintLine(account: Account, service: string, { title, modelCount, now }: LineFacts): string {
  const { auth, state, coolingUntil = 0 } = account;
  const problem = keyProblem(account);
  // A pause that ends with the window, to the minute, is told by the tag already.
  const reset = fullWindowsReset(account.limits, now);
  const coolsLonger = state === 'cooling' && coolingUntil > (reset ? reset + minuteMs : now);
  const parts = [
    !title.toLowerCase().includes(service.toLowerCase()) && service,
    problem,
    planLabel(account),
    auth !== 'cli' && account.baseUrl,
    auth === 'env' && !problem && `Key from ${account.envVar}`,
    account.detected && pcText('found on this PC'),
    coolsLonger && `Available again ${comingTime(coolingUntil, now)}`,
    modelCount > 0 && countOf(modelCount, 'model'),
  ];
  return parts.filter(Boolean).join(' · ');
}

/** Only the programs that the app knows are sure to be on this PC. */
function unreachableText(account: Account, service: string): string {
  if (isOutOfReach(account)) return `${service} cannot be reached. This row turns Connected by itself once it can.`;
  return isLocalProvider(account.provider)
    ? `${service} ${pcText('is not running on this PC')}. Start ${service}, then this row turns Connected by itself.`
    : 'The server does not answer. Start it, then this row turns Connected by itself.';
}

function keyProblem({ enabled, state, provider, auth, envVar }: Account): string | undefined {
  if (!enabled || state !== 'needs_login' || isCliProvider(provider)) return undefined;
  if (auth === 'env')
    return `The key in ${envVar} is missing or was rejected – set a valid key and restart Tamsel, or remove this connection`;
  return auth === 'local'
    ? 'The server rejected this connection – fix its access settings, then remove it and add it again'
    : 'The key is missing or was rejected. Enter a new one below';
}

function unpaidText(account: Account): string {
  const { why, remedy } = creditWords(account, 'this key');
  return `${capitalized(why)}. ${remedy}, then write to an agent: that tries it at once.`;
}

function billingText({ message }: AccountHold): string {
  const said = message ? ` The provider said: "${message}".` : '';
  return `Switched off by itself: the provider refused this plan for a payment problem.${said} Fix the payment with the provider, then switch it on.`;
}

function isQwenTokenPlan({ provider, baseUrl = '' }: Account): boolean {
  const host = `.${tryParseUrl(baseUrl)?.hostname}`;
  return provider === 'compatible' && qwenTokenPlanHosts.some((known) => host.endsWith(`.${known}`));
}
