import { dropUndefined } from '../../../common/columns.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { Decision, DecisionRequest, RawDecision } from './decision.ts';
import { isSameOption, noneOption, sureFrom, zeroToOne } from './decision.ts';

/** A caller's option, and how it went out: masked and trimmed. */
interface OfferedOption {
  own: string;
  sent: string;
}

/** Makes of whatever a backend said an answer to rely on. What does not answer the question has confidence 0. */
export function checkDecision(
  raw: RawDecision,
  { type, explain }: DecisionRequest,
  offered: OfferedOption[],
): Decision {
  const { by, value, score } = raw;
  const confidence = zeroToOne(raw.confidence);
  const unanswered = { confidence: 0, by };
  if (type === 'predicate') return typeof value === 'boolean' ? { value, confidence, by } : unanswered;
  if (type === 'score') return asNumber(score) === undefined ? unanswered : { score: zeroToOne(score), confidence, by };

  const ownOption = (said: unknown) => offered.find(({ sent }) => isSameOption(sent, asText(said)))?.own;
  const choice = ownOption(raw.choice);
  if (choice === undefined && !isSameOption(asText(raw.choice), noneOption)) return unanswered;
  const isSure = confidence >= sureFrom;
  const decision: Decision =
    choice === undefined
      ? { confidence, by, none: true, outcome: isSure ? 'none_fit' : 'unsure' }
      : { choice, confidence, by, outcome: isSure ? 'choice' : 'unsure' };
  if (!explain) return decision;

  const second = asObject(raw.second);
  const next = ownOption(second.choice);
  return dropUndefined({
    ...decision,
    reason: reasonText(raw.reason),
    second: next && next !== choice ? dropUndefined({ choice: next, reason: reasonText(second.reason) }) : undefined,
  });
}

function reasonText(said: unknown): string | undefined {
  return brief(asText(said), 300) || undefined;
}
