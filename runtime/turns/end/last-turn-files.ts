import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { RunItem } from '../../../common/records/run.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { InputItem } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { agentFiles, agentFolderPath } from '../../storage/agent-folder.ts';
import { removeOutputs } from '../../tools/pipeline/long-output.ts';
import { isNearbyTurn } from '../../visibility/words-nearby.ts';
import type { Turn } from '../run/turn.ts';

const maxStepChars = 2000;
const maxSteps = 200;

/**
 * Leaves in the agent's folder what its last turn was sent and what it did, for the person and for agents to read: none of
 * a turn whose words are to stay nearby.
 */
export function writeLastTurnFiles(services: Services, { runId, work, route, sent }: Turn, answer: string): void {
  const folder = agentFolderPath(services.paths.data, work.agent.id);
  const run = services.runs.get(runId);
  if (!sent || !run || work.split || isNearbyTurn(run) || !existsSync(folder)) return;
  // The turn may have read what was deleted meanwhile.
  if (services.ledger.deletedSince(run.startedAt ?? 0)) {
    removeFiles(folder, () => true);
    return;
  }
  const when = new Date(run.startedAt ?? 0).toISOString();
  const about = `${runId} · ${when} · ${route.modelName} (${route.effort}). The app writes this file after every turn; editing it changes nothing.`;
  const texts = (items: InputItem[]) =>
    items.map((item) => (item.type === 'text' ? item.text : `[${item.type}: ${item.path}]`));
  const write = (name: string, parts: string[]) =>
    writeFileAtomic(join(folder, name), `${services.secrets.redact(parts.filter(Boolean).join('\n\n'))}\n`);

  const { stable, volatile } = sent.system;
  write(agentFiles.lastPrompt, [
    '# Last prompt',
    about,
    '# System prompt',
    stable,
    volatile,
    '# Input',
    ...texts(sent.input),
  ]);
  const steps = services.runs.items(runId, { brief: true }).filter(isStep);
  const shown = services.runs.items(runId, { fromSeq: steps.at(-maxSteps)?.seq }).filter(isStep);
  write(agentFiles.lastRun, [
    '# Last run',
    about,
    `Ended: ${run.status}${run.error ? ` – ${run.error}` : ''}`,
    '## Input',
    ...texts(sent.news),
    '## Steps',
    steps.length > maxSteps ? `(${steps.length - maxSteps} earlier steps left out)` : '',
    ...(shown.length > 0 ? shown.map(stepText) : ['(none)']),
    '## Final text',
    answer || '(none)',
  ]);
}

/** Removes those whose text passes the test, and what tools answered; the agent's next turn writes them anew. */
export function* removeLastTurnFiles(services: Services, test: (text: string) => boolean): Turns<void> {
  const { agents, paths, log } = services;
  for (const { id } of agents.list({ includeArchived: true })) {
    guarded(log, "the last turns' files were not removed", () => removeFiles(agentFolderPath(paths.data, id), test));
    yield;
  }
  yield* removeOutputs(services, test);
}

function removeFiles(folder: string, test: (text: string) => boolean): void {
  for (const name of [agentFiles.lastPrompt, agentFiles.lastRun]) {
    const file = join(folder, name);
    const text = attempt(() => readFileSync(file, 'utf8'));
    if (text && test(text)) rmSync(file, { force: true });
  }
}

function isStep({ kind, data }: RunItem): boolean {
  return kind === 'tool_call' || kind === 'tool_result' || Boolean(data.commentary);
}

function stepText({ kind, name, data, effectStatus }: RunItem): string {
  const cut = (value: unknown) =>
    cutText(typeof value === 'string' ? value : JSON.stringify(value ?? {}), maxStepChars);
  if (kind === 'tool_call')
    return `### ${name}${effectStatus === 'unknown' ? ' (effect unknown)' : ''}\n${cut(data.args)}`;
  if (kind === 'tool_result') return `${data.ok ? 'Result' : 'Failed'}: ${cut(data.output ?? data.summary ?? '')}`;
  return cut(data.text);
}
