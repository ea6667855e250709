import {
  accountsUsedUpUntil,
  noUsableModel,
  paidUseBlocked,
} from '../../../../common/models/accounts/team-readiness.ts';
import { closedAccount, silentService } from '../../../../common/models/accounts/why-none-runs.ts';
import { type HeldCause, waitReason } from '../../../../common/org/line-waits.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { HeldWork } from '../../../../common/records/activity.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { comingTime } from '../../controls/time-texts.ts';
import { pcText } from '../../foundation/pc-text.ts';

interface ModelFacts {
  held?: HeldWork;
  accounts: readonly Account[];
  models: readonly CatalogModel[];
  routing?: { allowPaidFallback: boolean };
  onTasksView: boolean;
  /** Whose work these accounts run: on a member's PC, the company's agents have others. Nobody's, where it has no other agents. */
  team?: 'your team' | 'your own agents';
  now: number;
}

interface ModelTrouble {
  text: string;
  detail?: string;
  /** "Allow" switches paid use on; the others lead to the models' settings. */
  /** The agent that another model may help, and that model. */
  offer?: HeldWork['offer'];
  wayOut?: 'Allow' | 'Set up a model' | 'Use another account' | 'Connect' | 'Enter a new key' | 'Sign in';
}

/** Why agent work cannot start. */
export function modelTrouble({
  held,
  accounts,
  models,
  routing,
  onTasksView,
  team,
  now,
}: ModelFacts): ModelTrouble | undefined {
  const trouble = held && heldTrouble(held, now);
  if (trouble) return { ...trouble, detail: held.why, offer: held.offer };
  const until = accountsUsedUpUntil(accounts, now);
  if (until) return { text: `Model accounts used up until ${comingTime(until, now)}`, wayOut: 'Use another account' };
  if (!onTasksView || !team) return undefined;
  if (paidUseBlocked(accounts, routing)) {
    return { text: `Your AI key is billed per use, and paid use is off – ${team} can't start.`, wayOut: 'Allow' };
  }
  if (!noUsableModel(models, accounts)) return undefined;
  const known = silentService(accounts) ?? closedAccount(accounts);
  if (!known) return { text: `No AI is connected yet – ${team} can't start.`, wayOut: 'Connect' };
  const wayOut = heldTrouble(known, now)?.wayOut;
  return { text: `${waitReason(known.cause, known)} – ${team} can't start.`, wayOut };
}

type HeldNotice = ModelTrouble | undefined;

function heldTrouble({ cause, name, host, until = 0 }: Omit<HeldWork, 'why' | 'taskIds'>, now: number): HeldNotice {
  const nextTry = until > now ? ` Next try ${comingTime(until, now)}.` : '';
  const notices: Record<HeldCause, HeldNotice> = {
    offline: { text: `${name} cannot be reached – work starts again by itself when the network is back.` },
    notRunning: {
      text: `${name} ${host ? `does not answer at ${host}` : pcText('is not running on this PC')}. Start ${name} – your work goes on by itself.`,
    },
    chosen: { text: 'Work is waiting for the model that you chose.' },
    resting: { text: `The model is slow or busy – work starts again by itself.${nextTry}` },
    keyRefused: { text: `Work is waiting: ${name} has no working API key.`, wayOut: 'Enter a new key' },
    signIn: { text: `Work is waiting: ${name} needs a sign-in.`, wayOut: 'Sign in' },
    switchedOff: { text: `Work is waiting: ${name} is switched off.`, wayOut: 'Set up a model' },
    noCredit: {
      text: `Work is waiting: the credit of ${name} is used up. Top it up with the provider, then write again.`,
      wayOut: 'Use another account',
    },
    atCap: {
      text: `Work is waiting: ${name} has reached its spending limit. Raise it at the provider, then write again.`,
      wayOut: 'Use another account',
    },
    paid: { text: `Work is waiting: only paid use could run it, and paid use is off.${nextTry}`, wayOut: 'Allow' },
    noModel: {
      text: `Work is waiting: no AI model can run it.${nextTry || ' It starts by itself when one can.'}`,
      wayOut: 'Set up a model',
    },
    // Over soon, and the chat that waits says so.
    crowded: undefined,
  };
  return notices[cause];
}
