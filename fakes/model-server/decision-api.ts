import type { JsonObject } from '../../common/json.ts';
import { asObject, asText } from '../../common/json.ts';
import type { HttpRequest } from './model-request.ts';
import type { Refusal } from './steps.ts';

/** The one question of a request to a decision API. */
export interface DecisionQuestion {
  model: string;
  state: string;
  type: string;
  instructions: string;
  /** Of a choice. */
  labels: string[];
}

/** `answer` is such as `{ choice: 'Ben', confidence: 0.9 }`, `{ noul: 0.8 }` or `{ score: 3 }`. */
export type Decider = (question: DecisionQuestion) => { answer: JsonObject } | Refusal | { hang: true };

export function decisionQuestion({ body }: HttpRequest): DecisionQuestion {
  const { type, instructions, criteria } = asObject(asObject(body.questions).q);
  return {
    model: asText(body.model),
    state: asText(body.state),
    type: asText(type),
    instructions: asText(instructions),
    labels: Object.keys(asObject(criteria)),
  };
}

/** Yes, fully, and the first option. */
export const agreeable: Decider = ({ type, labels }) => {
  if (type === 'choice') return { answer: { choice: labels[0], confidence: 0.9 } };
  return { answer: type === 'score' ? { score: 4 } : { noul: 1 } };
};
