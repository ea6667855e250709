import { asNumber, asObject, asText, isPlainObject } from '../../../common/json.ts';
import type { Run, RunItem } from '../../../common/records/run.ts';
import type { SplitPart } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import { sessionTooLargeReason } from '../split-limits.ts';
import { answerIn } from './part-answer.ts';

/** A change of the model, or of the account, inside a turn. */
export interface ModelSwitch {
  from?: string;
  to: string;
  reason: string;
  effort?: string;
  /** How many tool calls came before it. */
  steps?: number;
  stalled?: boolean;
}

/** What a part's newest run says of it. */
export interface PartRunFacts {
  run?: Run;
  answer?: string;
  switches: ModelSwitch[];
  /** Its fork fell back to a text because the origin's context was too large. */
  pastWindow?: boolean;
}

export function partRunFacts(notes: readonly RunItem[], run?: Run): PartRunFacts {
  const switches: ModelSwitch[] = [];
  let stalled = false;
  for (const { data } of notes) {
    if (data.stalled) stalled = true;
    if (data.modelSet === 'in-turn' && typeof data.model === 'string') {
      const from = asText(data.from) || switches.at(-1)?.to;
      switches.push({ from, to: data.model, reason: 'in-turn', effort: asText(data.effort) || undefined });
    } else if (isPlainObject(data.failover)) {
      const { from, fromId, to, toId, reason, steps } = data.failover;
      const [before, after] = [asText(fromId) || asText(from), asText(toId) || asText(to)];
      switches.push({ from: before, to: after, reason: asText(reason), steps: asNumber(steps), stalled });
      stalled = false;
    }
  }
  return { ...(run && { run, answer: answerIn(notes) }), switches, pastWindow: wasPastWindow(notes) };
}

/** By part. */
export function factsOfParts(
  { runs }: Pick<Services, 'runs'>,
  parts: readonly SplitPart[],
): (part: SplitPart) => PartRunFacts {
  const notesOf = (run: Run) => runs.items(run.id, { kinds: ['note'] });
  const runsOf = runs.listBySplit(parts.map(({ id }) => id));
  return ({ id, fork }) => {
    const [newest, ...older] = (runsOf.get(id) ?? []).toReversed();
    const facts = partRunFacts(newest ? notesOf(newest) : [], newest);
    if (fork?.how !== 'text' || facts.pastWindow !== undefined) return facts;
    // A later attempt went on in the session that the first one began.
    for (const run of older) {
      const pastWindow = wasPastWindow(notesOf(run));
      if (pastWindow !== undefined) return { ...facts, pastWindow };
    }
    return facts;
  };
}

function wasPastWindow(notes: readonly RunItem[]): boolean | undefined {
  const seed = notes.findLast(({ data }) => data.splitSeed);
  if (!seed) return undefined;
  const { fellBack } = asObject(seed.data);
  return Array.isArray(fellBack) && fellBack.some((reason) => asText(reason).endsWith(sessionTooLargeReason));
}
