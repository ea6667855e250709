import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { isInnerHost } from '../../net/outgoing/public-fetch.ts';
import type { Services } from '../../services.ts';
import type { ColleagueView } from '../../visibility/colleague-turn.ts';
import type { GatePlaces } from '../agent-places.ts';
import { allowedFor } from '../requests/allowed-for-colleagues.ts';
import { securityVerdict, type Verdict, verdictRanks } from '../security-verdict.ts';
import { colleagueSecurity, isAskedEachTime, ownersOnly, placesFor } from './colleague-rights.ts';
import type { GateRequest, GateStep } from './gate-request.ts';
import { isOthersNote, seesStoredFile } from './hidden-from-colleagues.ts';
import { mayOpenForGood, openedAddress } from './others-addresses.ts';

/** The verdict on a step of a turn for colleagues. `owners`: what it would be for the owner. */
export function colleagueVerdict(
  services: Services,
  view: ColleagueView,
  places: GatePlaces,
  step: GateStep & Pick<GateRequest, 'obeyedBy'>,
  owners: Verdict,
): Verdict {
  if (owners.verdict === 'closed') return owners;
  const people = view.standing;
  if (step.mailbox) {
    const isTheirs = view.crowd.every((id) => id === step.mailbox);
    return isTheirs ? owners : { verdict: 'ask', capability: 'message' };
  }
  if (step.capability === 'read' && step.path && seesStoredFile(services, view, step.path)) return owners;
  // What only this PC, its network or the owner's sign-in can reach is no page for everybody.
  const isClosed = step.capability === 'web' && (step.ofOwner || (step.site !== undefined && isInnerHost(step.site)));
  const address = openedAddress(services, view, step);
  const rights: SecuritySettings = isClosed || address ? { ...colleagueSecurity, web: 'ask' } : colleagueSecurity;
  const theirs = securityVerdict(rights, placesOf(services, view, placesFor(people, places), step), step);
  const decided = verdictRanks[theirs.verdict] > verdictRanks[owners.verdict] ? theirs : owners;
  const { capability } = decided;
  // What the agent may write for the owner, such as its own skills, can be how it works all the same.
  const ordered = [capability, theirs.capability].find((one) => ownersOnly.includes(one));
  if (ordered) return { verdict: 'closed', capability: ordered, why: 'colleague' };
  const isOnceOnly = isAskedEachTime(capability, people) || (address !== undefined && !mayOpenForGood(address));
  if (decided.verdict !== 'ask' || isOnceOnly) return decided;
  const allowed = allowedFor(services, { agentId: step.agentId, people: view.crowd });
  const opened = securityVerdict(allowed, { ...places, mayTell: undefined, open: { read: [], write: [] } }, step);
  return opened.verdict === 'open' ? opened : decided;
}

/**
 * Others' notes are no open place, nor is what somebody runs or obeys later: that is the owner's to allow, unless these people
 * may run commands.
 */
function placesOf(
  services: Services,
  view: ColleagueView,
  places: GatePlaces,
  { agentId, capability, path, obeyedBy }: GateStep & Pick<GateRequest, 'obeyedBy'>,
): GatePlaces {
  const theirs = { ...places, mayTell: undefined };
  const mayRun = () => allowedFor(services, { agentId, people: view.crowd }).commands === 'yes';
  const isClosed = (obeyedBy && !mayRun()) || (path && isOthersNote(services, view, path, capability));
  return isClosed ? { ...theirs, open: { read: [], write: [] } } : theirs;
}
