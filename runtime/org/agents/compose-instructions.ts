import {
  beginsWithHowIWork,
  beginsWithRole,
  hasWhatIHave,
  instructionsMax,
  splitHowIWork,
  splitWhatIHave,
} from '../../../common/org/instruction-sections.ts';
import { oneLine } from '../../../common/text/cut-text.ts';

const standardComment = /\n*<!-- Tamsel standard: (?:manager|agent) · [0-9a-f]{8}\n[^\n]*\n\n(.*?)\n-->[ \t]*/gs;

function paragraphs(...parts: string[]): string {
  return parts.filter(Boolean).join('\n\n');
}

/**
 * A new agent's text in the frame of the standard. The standard's "# How I work" is never copied in: it is
 * rendered afresh for each prompt, so that every agent follows the current one.
 */
export function composeInstructions(text: string, standard: string): string {
  if (!standard.trim() || beginsWithHowIWork(text)) return text;
  const { head, tail } = splitWhatIHave(standard);
  const role = beginsWithRole(text) ? '' : splitHowIWork(head).rest;
  const composed = paragraphs(role, text.trim(), hasWhatIHave(text) ? '' : tail);
  return composed.length > instructionsMax ? text : composed;
}

/** What a hiring agent wrote for the new one, together with what the template knows of the trade. */
export function insertTemplateInstructions(given: string, templateText: string): string {
  const template = templateText.trim();
  if (!template || !given.trim() || beginsWithHowIWork(given) || given.includes(template)) return given;
  if (!beginsWithRole(given)) return paragraphs(template, given.trim());
  const { head, tail } = splitWhatIHave(given);
  return paragraphs(head, template, tail);
}

/** Takes embedded copies of the standard out, and with them a "# How I work" that only repeats the last one. */
export function stripStandardComment(text: string): string {
  if (!text.includes('<!-- Tamsel standard:')) return text;
  let embedded = '';
  const remaining = text
    .replace(standardComment, (_, body: string) => {
      embedded = body.replaceAll('-- >', '-->');
      return '';
    })
    .trimEnd();
  const own = splitHowIWork(remaining);
  return own.how && oneLine(own.how) === oneLine(splitHowIWork(embedded).how) ? own.rest : remaining;
}
