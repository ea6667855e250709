import { newId } from '../../../../common/ids.ts';
import type { Services } from '../../../services.ts';

/** The run has written this file, or one that was not there before. */
export function journalFile(
  { runs, clock }: Pick<Services, 'runs' | 'clock'>,
  runId: string,
  path?: string,
  content?: string,
): void {
  const callId = newId('call', clock.now());
  const name = 'files.write';
  runs.item(runId, { kind: 'tool_call', name, data: { callId, resource: path ?? `${callId}.md`, args: { content } } });
  runs.item(runId, { kind: 'tool_result', name, data: { callId, ok: true } });
}
