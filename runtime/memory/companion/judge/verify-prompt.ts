import type { Task, TaskResult } from '../../../../common/records/task.ts';
import { agentOwnerOf } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import type { EvidenceCheck } from '../../../tasks/watch/evidence/evidence-checker.ts';
import { headed } from '../texts.ts';

const maxEvidence = 20;
const maxOpenSteps = 5;

export function verifyPrompt(services: Services, task: Task, result: TaskResult, facts: EvidenceCheck[]): string {
  const { agents, modes, secrets } = services;
  const cut = (text: string, max: number) => cutText(secrets.redact(text), max);
  const agent = agents.get(agentOwnerOf(task) ?? '');
  const rubric = agent && modes.get(agent.mode).verifier;
  const { summary, alsoHandled = [] } = result;
  const evidence = result.evidence
    .slice(0, maxEvidence)
    .map(({ kind, label, ref }) => `- ${kind}: ${cut(label, 200)}${ref ? ` (${cut(ref, 160)})` : ''}`);
  const lines = [
    `Task: ${task.title}`,
    `Done when: ${task.doneWhen ?? '(not set)'}`,
    rubric && `Quality rubric: ${rubric}`,
    `Result: ${summary}`,
    alsoHandled.length > 0 && `Also handled: ${alsoHandled.map((item) => cut(item, 160)).join('; ')}`,
    headed('Evidence:', evidence.join('\n')) || 'Evidence: none',
    stepsLine(services, task, cut),
    headed('Checked by the runtime (facts):', facts.map(({ line }) => `- ${line}`).join('\n')),
  ];
  return secrets.redact(lines.filter(Boolean).join('\n'));
}

function stepsLine({ tasks }: Services, { id }: Task, cut: (text: string, max: number) => string): string {
  const steps = tasks.get(id)?.steps?.filter(({ status }) => status !== 'dropped') ?? [];
  if (steps.length === 0) return '';
  const open = steps.filter(({ status }) => status !== 'done').map(({ title }) => `"${cut(title, 80)}"`);
  const more = open.length > maxOpenSteps ? ` +${open.length - maxOpenSteps} more` : '';
  const named = open.length > 0 ? `; open: ${open.slice(0, maxOpenSteps).join(', ')}${more}` : '';
  return `Steps: ${steps.length - open.length}/${steps.length} done${named}`;
}
