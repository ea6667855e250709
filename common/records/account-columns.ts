import { boolToInt, intToBool, numberOrUndefined, orNull, textOrUndefined } from '../columns.ts';
import type { AccountProvider } from '../models/providers.ts';
import type { AccountHold, AccountState, accountAuths, UsageLimits } from './account.ts';
import { cell, flag, maybeNumber, maybeObject, maybeText, maybeTrue, number, text, word } from './cells.ts';
import { read, type SharedColumn, single, whole, wholeRead } from './shared-column.ts';

const maybeFlag = cell(
  (stored) => (stored === null || stored === undefined ? undefined : intToBool(stored)),
  (answer) => (answer === undefined ? null : boolToInt(answer)),
);
/** No rest ends before its time. */
const restEnd = cell(numberOrUndefined, (time) => (time === undefined ? null : Math.ceil(time)));
const words = cell((stored) => textOrUndefined(stored) || undefined, orNull<string>);

/** What all PCs of the company know of an account. */
export const accountColumns = {
  id: { kept: text, ...wholeRead },
  provider: { kept: word<AccountProvider>(), ...wholeRead },
  label: { kept: text, ...read },
  auth: { kept: word<(typeof accountAuths)[number]>(), ...wholeRead },
  /** The CLI's home folder of a plan login. */
  home: { kept: maybeText, ...whole },
  base_url: { kept: maybeText, ...single },
  /** The id of the account's own secret, or the handle of a secret that it only names. */
  secret_id: { kept: maybeText, with: 'base_url' },
  env_var: { kept: maybeText, with: 'base_url' },
  plan: { kept: maybeText, ...read },
  email: { kept: maybeText, with: 'plan', member: 'read' },
  /** The organisation or account behind the address, under which a person may have several. */
  who: { kept: maybeText, with: 'plan', member: 'read' },
  /** The key carries a plan's monthly API credits and is used like a plan. */
  credits: { kept: maybeTrue, ...single },
  /** The plan may go past its limit into paid extra usage. */
  extra_usage: { kept: maybeTrue, ...single },
  /** Lower comes first. */
  priority: { kept: number, ...single },
  rotation: single,
  enabled: { kept: flag, ...single },
  /** Found on this PC rather than entered by the person. */
  detected: { kept: flag, ...whole },
  created_at: { kept: number, ...wholeRead },
  this_pc_only: { kept: maybeTrue, ...whole },
  /** The person's answer to whether a custom server is their own: then what it is told counts as staying at home. */
  own_server: { kept: maybeFlag, with: 'base_url' },
  hold: { kept: maybeObject<AccountHold>(), ...single },
} as const satisfies Readonly<Record<string, SharedColumn>>;

/** What each PC finds out, or chooses, for itself. */
export const accountColumnsHere = {
  state: { kept: word<AccountState>() },
  limits: { kept: maybeObject<UsageLimits>() },
  cooling_until: { kept: restEnd },
  checked_at: { kept: maybeNumber },
  device_id: { kept: maybeText },
  /** A ChatGPT plan login that may speak in calls. */
  plan_voice: { kept: maybeTrue },
  /** Why the last check failed; only in the state "error". */
  check_message: { kept: words },
} as const;
