// What the person says to a model on this PC or in its network, picked for these words, is for no hosted model. Such turns
// have a context of their own, and a tool that shows chats or turns leaves them out.
import { staysNearby } from '../../common/models/providers.ts';
import type { Run } from '../../common/records/run.ts';
import type { Services } from '../services.ts';

/** Whether what the turn reads leaves the person's network. */
export function goesFurther(
  { runs, accounts, catalog }: Pick<Services, 'runs' | 'accounts' | 'catalog'>,
  runId?: string,
): boolean {
  const { accountId = '', model = '' } = (runId && runs.get(runId)) || {};
  const account = accounts.get(accountId);
  return account !== undefined && (!staysNearby(account) || catalog.get(model)?.caps.passedOn === true);
}

/** What it was told is for no model elsewhere: its own was pinned or picked at home. Of older turns only the bond was noted. */
export function isHomeTurn(run: Pick<Run, 'route'> | undefined): boolean {
  const { home, apart, bound } = run?.route ?? {};
  return home === true || apart === true || bound === 'nearby';
}

/** The model that the person picked for the words of this turn alone, because it is at home. */
export function pickedHome(run: Run | undefined): string | undefined {
  return run?.route?.apart === true ? run.model : undefined;
}

export function isNearbyTurn(run: Run | undefined): boolean {
  return run?.route?.apart === true;
}
