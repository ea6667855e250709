import { coolingState, isOutOfReach, lacksCredit } from '../../../../common/models/accounts/blocked.ts';
import { creditWords } from '../../../../common/models/accounts/credit-words.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { accountServes } from '../../../../common/records/catalog-model.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import type { AccountAccess } from '../pool/account-access.ts';
import { earliestBlock, shortPause } from './waits.ts';

const maxGroups = 4;
const maxLabels = 3;
const problemOrder = [
  'not reachable',
  'signed out',
  'without credit',
  'at its spending limit',
  'failing',
  'not running',
  'switched off',
];

/** `place` sorts: waits by their end, and after them the problems. */
interface Trouble {
  text: string;
  place: [kind: number, order: number];
}

/** "Work, Home used up until 14:00 · Ollama not running". Empty when no account is in trouble. */
export function accountsSummary(
  { accounts, now }: AccountAccess,
  models: readonly CatalogModel[],
  zone: string,
): string {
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
