import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { DecisionRequest } from './decision.ts';

const rules = `I am a decision function inside an agent runtime.
I answer the question from the given context alone. My reply is JSON that matches the schema, nothing else.
"confidence" is my probability (0..1) that the answer is right.
For choices, I pick "none" when no option fits or I cannot judge it.`;

const explanationRule =
  '"reason" says in one short line why I picked that option; "second" is the next-best option and why ("" and "" when there is none).';

export function decisionSystemText({ type, instructions, explain }: DecisionRequest): string {
  return [rules, instructions, type === 'choice' && explain && explanationRule].filter(Boolean).join('\n\n');
}

export function decisionPrompt({ type, question, options = [], context }: DecisionRequest): string {
  return [
    `Question: ${question}`,
    ...(options.length > 0 ? ['Options:', ...options.map((option) => `- ${option}`)] : []),
    ...(context ? ['', 'Context:', context] : []),
    ...(type === 'score' ? ['', '"score" is between 0 and 1.'] : []),
  ].join('\n');
}

export function decisionSchema({ type, options = [], explain }: DecisionRequest): JsonSchema {
  const share: JsonSchema = { type: 'number', minimum: 0, maximum: 1 };
  if (type === 'predicate') return exactly({ value: { type: 'boolean' }, confidence: share });
  if (type === 'score') return exactly({ score: share, confidence: share });
  const pick: Record<string, JsonSchema> = { choice: { type: 'string', enum: options }, confidence: share };
  if (!explain) return exactly(pick);
  const reason: JsonSchema = { type: 'string' };
  return exactly({ ...pick, reason, second: exactly({ choice: { type: 'string', enum: [...options, ''] }, reason }) });
}

function exactly(properties: Record<string, JsonSchema>): JsonSchema {
  return { type: 'object', properties, required: Object.keys(properties), additionalProperties: false };
}
