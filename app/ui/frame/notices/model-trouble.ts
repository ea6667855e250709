import {
  accountsUsedUpUntil,
  noUsableModel,
  paidUseBlocked,
} from '../../../../common/models/accounts/team-readiness.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { HeldWork } from '../../../../common/records/activity.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { comingTime } from '../../controls/time-texts.ts';

interface ModelFacts {
  held?: HeldWork;
  accounts: readonly Account[];
  models: readonly CatalogModel[];
  routing?: { allowPaidFallback: boolean };
  onTasksView: boolean;
  now: number;
}

interface ModelTrouble {
  text: string;
  detail?: string;
  /** "Allow" switches paid use on; the others lead to the models' settings. */
  /** The agent that another model may help, and that model. */
  offer?: HeldWork['offer'];
  wayOut?: 'Allow' | 'Set up a model' | 'Use another account' | 'Connect' | 'Enter a new key';
}

/** Why agent work cannot start. */
export function modelTrouble({
  held,
  accounts,
  models,
  routing,
  onTasksView,
  now,
}: ModelFacts): ModelTrouble | undefined {
  if (held) return { ...heldTrouble(held, now), detail: held.why, offer: held.offer };
  const until = accountsUsedUpUntil(accounts, now);
  if (until) return { text: `Model accounts used up until ${comingTime(until, now)}`, wayOut: 'Use another account' };
  if (!onTasksView) return undefined;
  if (paidUseBlocked(accounts, routing)) {
    return { text: "Your AI key is billed per use, and paid use is off – your team can't start.", wayOut: 'Allow' };
  }
  if (noUsableModel(models, accounts))
    return { text: "No AI is connected yet – your team can't start.", wayOut: 'Connect' };
  return undefined;
}

function heldTrouble({ notRunning, keyRefused, offer, busy, paid, until = 0 }: HeldWork, now: number): ModelTrouble {
  const nextTry = until > now ? ` Next try ${comingTime(until, now)}.` : '';
  if (notRunning)
    return { text: `${notRunning} is not running on this PC. Start ${notRunning} – your work goes on by itself.` };
  if (offer) return { text: 'Work is waiting for the model that you chose.' };
  if (busy) return { text: `The model is slow or busy – work starts again by itself.${nextTry}` };
  if (keyRefused) {
    return { text: `Work is waiting: ${keyRefused} refuses the API key.`, wayOut: 'Enter a new key' };
  }
  if (paid)
    return { text: `Work is waiting: only paid use could run it, and paid use is off.${nextTry}`, wayOut: 'Allow' };
  return {
    text: `Work is waiting: no AI model can run it.${nextTry || ' It starts by itself when one can.'}`,
    wayOut: 'Set up a model',
  };
}
