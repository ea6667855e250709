import { newId } from '../../../../common/ids.ts';
import type { Services } from '../../../services.ts';

/** The run has written a file that was not there before. */
export function journalNewFile({ runs, clock }: Pick<Services, 'runs' | 'clock'>, runId: string): void {
  const callId = newId('call', clock.now());
  const name = 'files.write';
  runs.item(runId, { kind: 'tool_call', name, data: { callId, resource: `${callId}.md` } });
  runs.item(runId, { kind: 'tool_result', name, data: { callId, ok: true } });
}
