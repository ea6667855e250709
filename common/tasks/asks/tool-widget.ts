// The widget that an agent hands to a task tool.
import { withoutReservedKeys } from '../../blocks/ask-rules.ts';
import { type FormFieldKind, formFieldKinds } from '../../blocks/block.ts';
import { blockTypeAliases, yesNoOptions } from '../../blocks/catalog/aliases.ts';
import { askBlockTypes } from '../../blocks/catalog/block-catalog.ts';
import { amountProblem, amountText, readAmount } from '../../blocks/values/amounts.ts';
import { dropUndefined } from '../../columns.ts';
import { type JsonObject, trimmed } from '../../json.ts';
import { meantWord } from '../../text/usual-words.ts';
import { joined } from '../../text/wording.ts';

const offeredTypes = [...askBlockTypes].filter((type) => type !== 'approve');

/** The widget under its proper type, or the text that tells the agent why not. An approval becomes a yes-or-no choice. */
export function askWidgetFromTool(given: JsonObject): JsonObject | string {
  const written = trimmed(given.type).toLowerCase();
  const type = written === 'approve' ? 'choice' : (blockTypeAliases.get(written) ?? written);
  const field = offeredTypes.includes(type) ? undefined : meantWord(written, formFieldKinds);
  if (field) return fieldAlone(given, field);
  if (!offeredTypes.includes(type)) return `widget.type must be one of: ${offeredTypes.join(', ')}`;
  const problem = written === 'approve' && amountProblem(readAmount(given.amount));
  if (problem) return problem;
  const widget = { ...withoutReservedKeys(given), type };
  if (type !== 'choice' || written === 'choice' || given.options) return widget;
  return dropUndefined({ ...widget, options: [...yesNoOptions], question: given.question ?? given.action });
}

/** An ask for a number, a date or a text is a form with this one field. */
function fieldAlone(given: JsonObject, kind: FormFieldKind): JsonObject {
  const { type: _, why, important, due, priority, question, title, ...field } = withoutReservedKeys(given);
  const label = field.label ?? question ?? title ?? 'Answer';
  return dropUndefined({ type: 'form', why, important, due, priority, title, fields: [{ ...field, label, kind }] });
}

/** What an approval says beyond its question. A choice has no place for it, so it goes into the to-do's notes. */
export function approveDetails({ type, details, amount, risk }: JsonObject): string {
  if (trimmed(type).toLowerCase() !== 'approve') return '';
  const sum = readAmount(amount);
  const lines = [trimmed(details), sum && `Amount: ${amountText(sum)}`, trimmed(risk) && `Risk: ${trimmed(risk)}`];
  return joined('\n\n', lines);
}
