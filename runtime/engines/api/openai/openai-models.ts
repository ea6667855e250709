import type { Effort } from '../../../../common/models/effort-levels.ts';
import { nearestEffort } from '../../shared/nearest-effort.ts';
import { clampTemperature } from '../clamp-temperature.ts';

const upToHigh: Effort[] = ['low', 'medium', 'high'];
const upToMax: Effort[] = ['none', ...upToHigh, 'xhigh', 'max'];

/** The efforts that a model takes. The first match holds; a name without one does not reason. */
const effortsOf: [RegExp, Effort[]][] = [
  [/^gpt-5-chat/, []],
  [/^gpt-5\.2-chat/, ['medium']],
  [/^(?:gpt-5(?!\.)|gpt-5\.1-codex(?!-max)|o\d)/, upToHigh],
  [/^gpt-5\.[1-5]-(?:codex|pro)/, [...upToHigh, 'xhigh']],
  [/^gpt-5\.[1-5]/, ['none', ...upToHigh, 'xhigh']],
  [/^gpt-6-astra|^gpt-6\.1-sol|^gpt-[5-9].*-(?:codex|pro)/, upToMax.slice(1)],
  [/^gpt-(?:[5-9]|[1-9]\d)/, upToMax],
];

export function openAiEfforts(model: string): Effort[] {
  const known = knownEfforts(model) ?? [];
  return known.length > 0 ? known : ['none'];
}

/** The request's `reasoning` field. */
export function openAiReasoning(model: string, asked: Effort): { effort: Effort; summary?: 'auto' } | undefined {
  const known = knownEfforts(model);
  const effort = known ? nearestEffort(asked, known) : asked;
  // A server of another maker may list efforts for models of its own.
  if (!effort || (effort === 'none' && !known)) return undefined;
  return effort === 'none' ? { effort } : { effort, summary: 'auto' };
}

/** A model takes one only while it does not reason, and from GPT-6 on never. */
export function openAiTemperature(model: string, temperature: number | undefined, effort?: Effort): number | undefined {
  const efforts = knownEfforts(model) ?? [];
  const isAtRest = effort === 'none' && efforts.includes('none') && /^gpt-5/.test(model);
  const takesOne = efforts.length === 0 || isAtRest;
  return takesOne && !model.startsWith('codex-') ? clampTemperature(temperature, 2) : undefined;
}

function knownEfforts(model: string): Effort[] | undefined {
  return effortsOf.find(([name]) => name.test(model))?.[1];
}
