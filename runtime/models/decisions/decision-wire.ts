import type { JsonObject } from '../../../common/json.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import { freeName } from '../../../common/text/free-name.ts';
import type { DecisionQuestion, RawDecision } from './decision.ts';
import { isSameOption, noneOption, zeroToOne } from './decision.ts';

// What is sent to a decision API, and how its answer is read.

const scoreSteps = ['Not at all (0)', 'A little (0.25)', 'Partly (0.5)', 'Mostly (0.75)', 'Fully (1)'];
const noneDescription = 'None of the other options fits, or it cannot be judged from the state.';

/** The options by their labels, in order. A short option is its own label. */
function optionLabels(options: readonly string[] = []): Map<string, string> {
  const labels = new Map<string, string>();
  for (const [index, option] of options.entries()) {
    const numbered = `option_${index + 1}`;
    const fits = option.length <= 80 && !/[\r\n]/.test(option) && !labels.has(option);
    labels.set(fits ? option : freeName(numbered, (label) => labels.has(label), { mark: '_' }), option);
  }
  return labels;
}

export function decisionBody(model: string, { type, question, options, context }: DecisionQuestion): string {
  const described = [...optionLabels(options)].map(([label, option]) => {
    return `${JSON.stringify(label)}:${JSON.stringify(option === noneOption ? noneDescription : option)}`;
  });
  // Written by hand: an object would sort labels such as "10" and "2", and an answer may name its pick by position.
  const criteria = { choice: `{${described.join(',')}}`, score: JSON.stringify(scoreSteps), predicate: '' }[type];
  const asked = `"type":"${type === 'predicate' ? 'noul' : type}","instructions":${JSON.stringify(question)}`;
  const state = JSON.stringify(context?.trim() || '(no further context)');
  return `{"model":${JSON.stringify(model)},"state":${state},"questions":{"q":{${asked}${criteria && `,"criteria":${criteria}`}}}}`;
}

export function readDecisionAnswer(body: unknown, { type, options }: DecisionQuestion, by: string): RawDecision {
  const { answers } = asObject(body);
  const answer = asObject(asObject(answers).q ?? Object.values(answers ?? {})[0]);
  const confidence = asNumber(answer.confidence);
  if (type === 'choice') {
    const { choice, probability } = readChoice(answer, optionLabels(options));
    return { choice, confidence: confidence ?? probability ?? 0.5, by };
  }
  if (type === 'score') {
    const step = asNumber(answer.score);
    if (step === undefined) return { confidence: 0, by };
    return { score: zeroToOne(step / (scoreSteps.length - 1)), confidence: confidence ?? 0.6, by };
  }
  const said = answer.noul ?? answer.value ?? answer.answer;
  const truth = typeof said === 'boolean' ? Number(said) : asNumber(said);
  if (truth === undefined) return { confidence: 0, by };
  return { value: truth >= 0.5, confidence: confidence ?? Math.max(truth, 1 - truth), by };
}

function readChoice({ choice, probabilities }: JsonObject, byLabel: Map<string, string>) {
  const labels = [...byLabel.keys()];
  const said = typeof choice === 'number' ? (labels[choice] ?? '') : asText(choice);
  const label = byLabel.has(said) ? said : (labels.find((one) => isSameOption(one, said)) ?? said);
  const probability = Array.isArray(probabilities)
    ? probabilities[labels.indexOf(label)]
    : asObject(probabilities)[said];
  return { choice: byLabel.get(label) ?? said, probability: asNumber(probability) };
}
