import { withoutEnd } from '../../../common/text/without-end.ts';
import type { Services } from '../../services.ts';
import { answeredWish } from '../../turns/input/answered-line.ts';
import { colleaguesBehind, namesOfColleagues } from '../../visibility/colleague-turn.ts';
import type { GateRequest, StepOfRun } from './gate-request.ts';
import { OwnersOrder } from './owners-order.ts';
import { permissionRules } from './permission-rules.ts';

const addresses = /[a-z][a-z0-9+.-]{0,30}:\/\/[^\s"'<>|]+|(?<![^\s"'<>|:,;()])[^\s"'<>|:,;()]+@[^\s"'<>|:,;()]+/g;
const amounts = /\d+(?:[.,]\d+)*/g;

/**
 * Those who may have wanted the step, where the owner only said yes to a question of their turn. It is the owner's own when
 * their words name whom it reaches and how much it costs. A step that comes without its texts may be anybody's.
 */
export function othersWish(
  services: Pick<Services, 'db' | 'runs' | 'chats'>,
  step: StepOfRun & Partial<GateRequest>,
): string[] | undefined {
  const { runId, capability, mailbox, summary, given } = step;
  const { reaches } = permissionRules[capability];
  // Nothing in it that the owner has not named is theirs.
  const isBinding = reaches === 'others' && mailbox === undefined;
  const wish = runId && (isBinding || reaches === 'company') ? answeredWish(services, runId) : undefined;
  if (!wish || !runId) return undefined;
  // The step is judged as theirs already.
  const behind = colleaguesBehind(services, runId);
  if (behind.length > 0 && wish.people.every((id) => behind.includes(id))) return undefined;
  const factsOf = (text: string) => {
    const found = [...(text.match(addresses) ?? []), ...((capability === 'money' && text.match(amounts)) || [])];
    return found.map((fact) => withoutEnd(fact, /[.!?]/));
  };
  const facts = factsOf([summary, given].join('\n').toLowerCase());
  const order = OwnersOrder.inLines(services, wish.since);
  const isOwn = facts.length > 0 ? facts.every((fact) => order.namesFact(fact, factsOf)) : !isBinding;
  return isOwn ? undefined : wish.people;
}

export function othersWishText(services: Pick<Services, 'people'>, people: readonly string[]): string {
  const names = namesOfColleagues(services, people) || 'somebody else';
  return `This may be what ${names} wanted: the question in the chat was for them, and the answer to it does not name this.`;
}
