import { isInnerHost } from '../../net/outgoing/public-fetch.ts';
import type { Services } from '../../services.ts';
import { isMailSender } from '../../visibility/colleague-ids.ts';
import type { ColleagueView } from '../../visibility/colleague-turn.ts';
import type { GatePlaces } from '../agent-places.ts';
import { allowedFor, grantOf } from '../lasting-grants/lasting-grants.ts';
import { type Rights, securityVerdict, type Verdict, verdictRanks } from '../security-verdict.ts';
import { colleagueRights, mayAllowForGood, placesFor } from './colleague-rights.ts';
import type { GateRequest, StepOfRun } from './gate-request.ts';
import type { HiddenFilesNeeds } from './hidden-files.ts';
import { whyHidden } from './hidden-files.ts';
import { isKeptFrom } from './kept-from.ts';
import { readInside } from './others-addresses.ts';
import { permissionRules } from './permission-rules.ts';

const noPlaces = { open: { read: [], write: [] } };

/** The verdict on a step of a turn for colleagues. `owners`: what it would be for the owner. */
export function colleagueVerdict(
  services: HiddenFilesNeeds & Pick<Services, 'clock' | 'ledger' | 'tools'>,
  view: ColleagueView,
  places: GatePlaces,
  step: StepOfRun & Pick<GateRequest, 'file' | 'opens' | 'replyTo' | 'hearer'>,
  owners: Verdict,
): Verdict {
  const { agentId, capability, mailbox, file, opens, site, replyTo, hearer } = step;
  if (owners.verdict === 'closed' || (capability === 'read' && file === 'own')) return owners;
  if (mailbox) return view.crowd.every((id) => id === mailbox) ? owners : { verdict: 'ask', capability: 'message' };
  // What only this PC, its network or the owner's sign-in can reach is no page for everybody.
  const isClosed = opens || step.ofOwner || (site !== undefined && isInnerHost(site));
  const rights: Rights = {
    ...colleagueRights,
    ...(isClosed && { web: 'ask' }),
    ...(file === 'own' && { write: 'all' }),
  };
  const { open } =
    whyHidden(services, step) || isKeptFrom(services, step) ? noPlaces : placesFor(view.standing, places);
  const theirs = securityVerdict(rights, { ...places, mayTell: undefined, open }, step);
  const decided = verdictRanks[theirs.verdict] > verdictRanks[owners.verdict] ? theirs : owners;
  // What the agent may write for the owner, such as its own skills, can be how it works all the same.
  const ordered = [decided, theirs].find((one) => permissionRules[one.capability].orderedBy === 'owner');
  if (ordered) return { verdict: 'closed', capability: ordered.capability, why: 'colleague' };
  const asked = { ...step, capability: decided.capability };
  if (decided.verdict !== 'ask' || !mayAllowForGood(asked, view.standing)) return decided;
  const crowd = { agentId, people: view.crowd };
  if (replyTo) {
    // It was said of answers to a letter, and not of what the agent has read besides.
    const isAllowed = grantOf(services, 'reply', { ...crowd, address: replyTo }) !== undefined;
    return isAllowed && readInside(services, view).tells.length === 0 ? { ...decided, verdict: 'open' } : decided;
  }
  if (hearer && grantOf(services, 'hearer', { ...crowd, hearer: hearer.id })) return { ...decided, verdict: 'open' };
  if (hearer && view.people.some(isMailSender)) return decided;
  const allowed = allowedFor(services, crowd);
  const opened = securityVerdict(allowed, { ...places, mayTell: undefined, ...noPlaces }, step);
  return opened.verdict === 'open' ? opened : decided;
}
