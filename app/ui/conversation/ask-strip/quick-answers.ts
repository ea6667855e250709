import type { JsonObject } from '../../../../common/json.ts';
import { isPlainObject } from '../../../../common/json.ts';

const maxQuickAnswers = 4;

export function quickAnswers(widget: JsonObject | undefined): string[] {
  const words = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  if (widget?.type === 'approve') return ['Yes', 'No'];
  if (widget?.type === 'confirm') return [words(widget.confirmLabel) || 'Done'];
  if (widget?.type !== 'choice' || !Array.isArray(widget.options)) return [];
  const labels = widget.options.map((option) => words(isPlainObject(option) ? option.label : option));
  return labels.filter(Boolean).slice(0, maxQuickAnswers);
}
