import type { Effort } from '../../../../common/models/effort-levels.ts';
import { clampTemperature } from '../clamp-temperature.ts';

const reasons = /^(?:gpt-(?:[5-9]|[1-9]\d)|o\d)/;
const alwaysReasons = /^(?:gpt-6-astra|gpt-6\.1-sol|gpt-5(?:-|$)|o\d)|-(?:codex|pro)(?:-|$)/;

export function openAiEfforts(model: string): Effort[] {
  if (!reasons.test(model)) return ['none'];
  const thinking: Effort[] = ['low', 'medium', 'high', 'xhigh'];
  return alwaysReasons.test(model) ? thinking : ['none', ...thinking];
}

/** The request's `reasoning` field. */
export function openAiReasoning(model: string, effort: Effort): { effort: Effort; summary?: 'auto' } | undefined {
  if (effort !== 'none') return { effort: effort === 'max' ? 'xhigh' : effort, summary: 'auto' };
  if (!reasons.test(model)) return undefined;
  return alwaysReasons.test(model) ? { effort: 'low', summary: 'auto' } : { effort };
}

/** A model takes one only while it does not reason. */
export function openAiTemperature(model: string, temperature: number | undefined, effort?: Effort): number | undefined {
  const isReasoning = reasons.test(model) && (effort !== 'none' || alwaysReasons.test(model));
  return isReasoning || model.startsWith('codex-') ? undefined : clampTemperature(temperature, 2);
}
