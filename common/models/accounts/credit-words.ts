import type { Account } from '../../records/account.ts';

interface CreditWords {
  /** Behind the account's name. */
  state: string;
  why: string;
  todo: string;
  remedy: string;
}

/** What is said of an account that may spend nothing more (`lacksCredit`). */
export function creditWords({ hold }: Pick<Account, 'hold'>, name: string): CreditWords {
  return hold?.reason === 'cap'
    ? {
        state: 'at its spending limit',
        why: `${name} has reached the spending limit that is set for it at its provider`,
        todo: `Raise the spending limit of ${name}`,
        remedy: 'Raise the limit there',
      }
    : {
        state: 'without credit',
        why: `The credit of ${name} is used up`,
        todo: `Top up ${name}`,
        remedy: 'Top it up with the provider',
      };
}
