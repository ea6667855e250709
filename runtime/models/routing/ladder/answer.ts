import type { Effort } from '../../../../common/models/effort-levels.ts';
import { closestEffort } from '../../../../common/models/effort-levels.ts';
import { categoryEffort } from '../../../../common/models/work-categories.ts';
import type { Route } from '../../../../common/records/route.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { asksForEffort } from '../model-stance.ts';
import { topRanked } from '../pool/ranking.ts';
import type { ModelStance } from '../route-request.ts';
import type { Choice, Weighing } from './weighing.ts';
import { entriesOf } from './weighing.ts';

const alternativeCount = 3;

interface EffortChoice {
  effort: Effort;
  effortBy: Route['effortBy'];
  /** Nobody has given the effort a thought. */
  unweighed?: true;
}

export function answerWith(weighing: Weighing, choice: Choice): Route {
  const { request, scoring, current, note, pinNote, bound } = weighing;
  const { previous } = request;
  const { model, seat } = choice.entry;
  const { effort, effortBy, unweighed } = effortChoice(weighing, choice);
  const supported = closestEffort(effort, model.efforts);
  const isRequested = effortBy === 'request';
  const isAdjusted = choice.adjustEffort !== undefined;
  const reason = [
    note,
    pinNote,
    choice.reason,
    isRequested && (choice.by !== 'request' || previous?.by) && effortRequestText(previous),
    unweighed && !isAdjusted && 'not weighed · effort medium',
  ];
  const isAway = current.model !== undefined && !current.entry;
  const standIn = isAway || (choice.standIn ?? (model === current.model && previous?.standIn));
  const ranked = topRanked(entriesOf(weighing), scoring, alternativeCount + 1).filter((other) => other.model !== model);
  return {
    modelId: model.id,
    engine: model.engine,
    accountId: seat.account.id,
    effort: closestEffort(choice.adjustEffort?.(supported) ?? supported, model.efforts),
    category: scoring.category,
    reason: reason.filter(Boolean).join(' · '),
    by: isRequested ? 'request' : choice.by,
    effortBy,
    ...(standIn && { standIn }),
    ...(bound && { bound }),
    ...(request.apart && { apart: true }),
    alternatives: ranked.slice(0, alternativeCount).map((other) => other.model.id),
  };
}

/** The agent's own request beats its fixed effort; its companion's does not. */
function effortChoice(
  { request: { previous }, policy, scoring, isHelper }: Weighing,
  { keepEffort }: Choice,
): EffortChoice {
  const requested = asksForEffort(previous) ? previous?.effort : undefined;
  const yields = previous?.by === 'subconscious' && policy.agentEffort;
  if (requested && !yields) return { effort: requested, effortBy: 'request' };
  if (policy.agentEffort) return { effort: policy.agentEffort, effortBy: 'agent' };
  if (keepEffort && previous?.effort && (previous.category ?? scoring.category) === scoring.category) {
    return { effort: previous.effort, effortBy: 'previous' };
  }
  if (policy.defaultEffort) return { effort: policy.defaultEffort, effortBy: 'default' };
  if (isHelper) return { effort: categoryEffort(scoring.category), effortBy: 'default' };
  return { effort: 'medium', effortBy: 'default', unweighed: true };
}

function effortRequestText(stance: ModelStance | undefined): string {
  const why = oneLine(stance?.why ?? '');
  if (stance?.by === 'subconscious') return why ? `my subconscious: ${why}` : 'my subconscious';
  if (stance?.by === 'person') return 'effort picked for this';
  if (stance?.by === 'task') return why ? `effort from my task (${why})` : 'effort from my task';
  return 'effort requested by the agent';
}
