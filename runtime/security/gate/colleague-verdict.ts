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
import { isAskedEachTurn } from './others-files.ts';

const noPlaces = { open: { read: [], write: [] } };

/** The verdict on a step of a turn for colleagues. `owners`: what it would be for the owner. */
export function colleagueVerdict(
  services: Services,
  view: ColleagueView,
  places: GatePlaces,
  step: GateStep & Pick<GateRequest, 'file'>,
  owners: Verdict,
): Verdict {
  if (owners.verdict === 'closed') return owners;
  const people = view.standing;
  if (step.mailbox) {
    const isTheirs = view.crowd.every((id) => id === step.mailbox);
    return isTheirs ? owners : { verdict: 'ask', capability: 'message' };
  }
  const isTheirs = step.file === 'own' || (step.path && seesStoredFile(services, view, step.path));
  if (step.capability === 'read' && isTheirs) return owners;
  // What only this PC, its network or the owner's sign-in can reach is no page for everybody.
  const isClosed = step.capability === 'web' && (step.ofOwner || (step.site !== undefined && isInnerHost(step.site)));
  const address = openedAddress(services, view, step);
  const rights: SecuritySettings = {
    ...colleagueSecurity,
    ...((isClosed || address) && { web: 'ask' }),
    ...(step.file === 'own' && { write: 'all' }),
  };
  // Others' notes are no open place.
  const isClosedNote = step.path && isOthersNote(services, view, step.path, step.capability);
  const { open } = isClosedNote ? noPlaces : placesFor(people, places);
  const theirs = securityVerdict(rights, { ...places, mayTell: undefined, open }, step);
  const decided = verdictRanks[theirs.verdict] > verdictRanks[owners.verdict] ? theirs : owners;
  const { capability } = decided;
  // What the agent may write for the owner, such as its own skills, can be how it works all the same.
  const ordered = [capability, theirs.capability].find((one) => ownersOnly.includes(one));
  if (ordered) return { verdict: 'closed', capability: ordered, why: 'colleague' };
  const isOnceOnly =
    isAskedEachTime(capability, people) || isAskedEachTurn(step, people) || (address && !mayOpenForGood(address));
  if (decided.verdict !== 'ask' || isOnceOnly) return decided;
  const allowed = allowedFor(services, { agentId: step.agentId, people: view.crowd });
  const opened = securityVerdict(allowed, { ...places, mayTell: undefined, ...noPlaces }, step);
  return opened.verdict === 'open' ? opened : decided;
}
