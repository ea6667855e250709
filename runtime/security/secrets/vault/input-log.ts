import { attempt } from '../../../../common/attempt.ts';
import { OstrelError } from '../../../../common/errors.ts';
import type { InputLog } from '../../../../common/records/secret.ts';
import {
  appendRecordingLog,
  type InputRecording,
  inputRecordingText,
  parseInputRecording,
} from '../input-recording.ts';
import type { SecretVault } from '../secret-vault.ts';
import { readStored } from './read-stored.ts';

/** With `approve`, a recording whose last replay seemed to fail gets one more try. */
export async function inputLog(vault: SecretVault, id: string, approve: boolean): Promise<InputLog> {
  const row = vault.store.secret(id);
  if (row?.kind !== 'input-sequence' || !row.cipher) {
    throw new OstrelError('not_found', 'No input recording with this id.');
  }
  const stored = await readStored(vault, row);
  const recording = attempt(() => parseInputRecording(stored ?? ''));
  if (!recording) throw new OstrelError('unavailable', 'This input recording cannot be read on this PC.');
  if (!approve || recording.status === 'ready') return logOf(recording);

  const approved = appendRecordingLog(
    { ...recording, status: 'ready' },
    {
      at: vault.options.clock.now(),
      agent: 'the person',
      device: 'Settings',
      action: 'approved',
      result: 'the person allowed one more try',
    },
  );
  await vault.save({ id, label: row.label, kind: row.kind, value: inputRecordingText(approved) });
  return logOf(approved);
}

function logOf({ status, device, model, app, log }: InputRecording): InputLog {
  return { status, device: model ? `${model} (${device})` : device, app, entries: log };
}
