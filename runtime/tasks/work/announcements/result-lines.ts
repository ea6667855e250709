import { listPortion } from '../../../../common/portion.ts';
import type { Task } from '../../../../common/records/task.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { resultText } from './result-text.ts';

const maxEvidence = 8;

/** A finished task's outcome for an agent; `asked` when that agent had asked for it. */
export function resultLines(services: Services, task: Task, asked: boolean): string[] {
  const { doneWhen, result, status } = task;
  const lines: string[] = [];
  if (doneWhen) lines.push(`${asked ? 'I had asked' : 'Done when'}: ${cutText(doneWhen, 200)}`);
  if (result?.summary)
    lines.push(`${status === 'dropped' ? 'Why' : 'Result'}: ${paragraph(resultText(services, task, 1200))}`);
  const { items, rest } = listPortion(
    result?.evidence ?? [],
    maxEvidence,
    (left) => `- … ${left} more: tasks.list {"id":"${task.id}"} shows all`,
  );
  const evidence = items.map(({ label, ref }) => `- ${cutText(label, 160)}${ref ? `: ${cutText(ref, 300)}` : ''}`);
  return evidence.length > 0 ? [...lines, 'Evidence:', ...evidence, ...(rest ? [rest] : [])] : lines;
}

/** Notes about several tasks stand one below the other, a blank line apart. */
function paragraph(text: string): string {
  return text.replace(/\n\s*\n/g, '\n');
}

export function verificationWords({ result }: Task): string {
  if (result?.verification === 'verified') return 'verified';
  if (result?.verification === 'reported_by_human') return 'reported by the person';
  return result?.verificationNote ? `claimed; ${cutText(result.verificationNote, 120)}` : 'claimed, not checked yet';
}
