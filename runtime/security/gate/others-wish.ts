import type { GateCapability } from '../../../common/security/security-settings.ts';
import type { Services } from '../../services.ts';
import { answeredWish } from '../../turns/input/answered-line.ts';
import { namesOfColleagues } from '../../visibility/colleague-turn.ts';
import type { GateRequest, StepOfRun } from './gate-request.ts';

/** What reaches others, costs, or changes how agents work from then on. */
const binding: readonly GateCapability[] = ['message', 'publish', 'money', 'setup', 'team'];
const addresses = /[a-z][a-z0-9+.-]*:\/\/[^\s"'<>|]+|[^\s"'<>|:,;()]+@[^\s"'<>|:,;()]+/gi;
const amounts = /\d+(?:[.,]\d+)*/g;

/**
 * Those who may have wanted the step, where the owner only said yes to a question of their turn. It is the owner's own when
 * their words name whom it reaches, or how much it costs. A step that comes without its texts may be anybody's.
 */
export function othersWish(services: Services, step: StepOfRun & Partial<GateRequest>): string[] | undefined {
  const { runId, capability, mailbox, summary, given } = step;
  const isBinding = binding.includes(capability) && mailbox === undefined;
  if (!runId || !(isBinding || capability === 'commands')) return undefined;
  const wish = answeredWish(services, runId);
  if (!wish) return undefined;
  const text = [summary, given].join('\n');
  const facts = [...(text.match(addresses) ?? []), ...((capability === 'money' && text.match(amounts)) || [])];
  const own = wish.ownWords.toLowerCase();
  const isOwn = facts.every((fact) => own.includes(fact.toLowerCase())) && (facts.length > 0 || !isBinding);
  return isOwn ? undefined : wish.people;
}

export function othersWishText(services: Services, people: readonly string[]): string {
  const names = namesOfColleagues(services, people) || 'somebody else';
  return `This may be what ${names} wanted: the question in the chat was for them, and the answer to it does not name this.`;
}
