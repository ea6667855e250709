import { trimmed } from '../../../../../common/json.ts';
import type { RunItem } from '../../../../../common/records/run.ts';
import { brief, countOf, firstLine } from '../../../../../common/text/cut-text.ts';
import { dotted } from '../../../../../common/text/wording.ts';
import { activityStep } from '../../../../turns/journal/activity-step.ts';
import { systemEventText } from './system-event-text.ts';

/** One item of a run in a line; empty for one that has none of its own. `result` answers a tool call. */
export function logItemText(item: RunItem, result: RunItem | undefined): string {
  const { kind, name, data } = item;
  switch (kind) {
    case 'tool_call':
      return callText(item, result);
    case 'tool_result':
      return '';
    case 'reasoning': {
      const headline = reasoningHeadline(trimmed(data.summary));
      return headline && `Thought · ${headline}`;
    }
    case 'plan':
      return `Plan · ${countOf(Array.isArray(data.steps) ? data.steps.length : 0, 'step')}`;
    case 'error':
      return `Error: ${brief(trimmed(data.message) || JSON.stringify(data), 300)}`;
    case 'note':
      return noteText(item);
    default:
      return dotted([kind, name]);
  }
}

function callText(item: RunItem, result: RunItem | undefined): string {
  const { name, effectStatus } = item;
  const step = activityStep(item);
  const call = name ? `${step} [${name}]` : step;
  if (!result) return `${call} (no result)`;
  const { ok, summary, preview, error } = result.data;
  if (ok !== false && effectStatus !== 'failed') return call;
  return `${call} FAILED: ${brief([summary, preview, error].map(trimmed).find(Boolean) ?? 'error', 200)}`;
}

function noteText(note: RunItem): string {
  const { commentary, answer, part, visibility } = note.data;
  const text = brief(trimmed(note.data.text), 600);
  if (commentary) return `Update: ${text}`;
  if (!answer) return `[system] ${brief(systemEventText(note), 300)}`;
  if (Number(part) > 1) return '';
  const quietly = visibility === 'silent' || visibility === 'quiet';
  return `Answer (${visibility === 'internal' ? 'kept internal' : quietly ? 'posted quietly' : 'posted'}): ${text}`;
}

/** Models begin a summary of their reasoning with a bold headline; else its first line serves. */
function reasoningHeadline(summary: string): string {
  return brief(/^\*\*(.+?)\*\*/.exec(summary)?.[1] ?? firstLine(summary), 200);
}
