import type { Account } from '../../records/account.ts';
import { firstChars } from '../../text/cut-text.ts';
import { providerName } from '../providers.ts';

export const maxLabelLength = 80;

/** Empty when nothing was typed. */
export function typedLabel(label: string | undefined): string {
  return firstChars(label?.trim() ?? '', maxLabelLength);
}

/** "Codex", then "Codex 2". No other account has it. */
export function defaultLabel(provider: string, accounts: readonly Account[]): string {
  const name = providerName(provider);
  const taken = new Set(accounts.map(({ label }) => label.trim()));
  let number = accounts.filter((account) => account.provider === provider).length + 1;
  const label = () => (number === 1 ? name : `${name} ${number}`);
  while (taken.has(label())) number++;
  return label();
}

/** Of the Anthropic key that holds a Claude plan's API credits: an ordinary account, known by its label, which follows the plan's. */
export function creditsLabel({ label }: Pick<Account, 'label'>): string {
  return typedLabel(`${label} · API credits`);
}

/** Nothing where two plans, or two keys, are called alike: nobody knows whose key it is. */
export function creditsKeyOf(plan: Account, accounts: readonly Account[]): Account | undefined {
  const wanted = creditsLabel(plan);
  const plans = accounts.filter((one) => one.provider === 'claude' && creditsLabel(one) === wanted);
  const [key, another] = accounts.filter(
    ({ provider, auth, label }) => provider === 'anthropic' && auth === 'api_key' && label === wanted,
  );
  return another || plans.length > 1 ? undefined : key;
}

/** By account id, what tells several logins of one provider apart: the person's own label, else the address. */
export function shortAccountNames(accounts: readonly Account[]): Map<string, string> {
  const localParts = accounts.map(
    (account) => (hasDefaultLabel(account) && account.email?.split('@')[0]?.trim()) || '',
  );
  const firstSegments = localParts.map((part) => part.split('.')[0]?.toLowerCase());
  return new Map(
    accounts.map(({ id, label, provider }, index) => {
      const part = localParts[index];
      if (!part) return [id, label.trim() || providerName(provider)];
      const shared = firstSegments.filter((segment) => segment === firstSegments[index]).length > 1;
      return [id, (shared && part.slice(part.indexOf('.') + 1)) || part];
    }),
  );
}

function hasDefaultLabel({ label, provider }: Account): boolean {
  return ['', providerName(provider)].includes(label.trim().replace(/ \d+$/, ''));
}
