import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { secretHandle, secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { inputRecordingText } from '../../security/secrets/input-recording.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { describeRecording } from './describe-recording.ts';
import { makeRecording, type RawRecording } from './make-recording.ts';

export interface RecordedOn {
  surface: 'android' | 'windows';
  device: string;
  deviceName: string;
  model?: string;
}

export const recordingKind = 'input-sequence';

/** Seals what the person entered. The agent gets its handle, and the words that say where it belongs. */
export async function storeRecording(
  { services, agent }: ToolContext,
  raw: RawRecording,
  { deviceName, ...origin }: RecordedOn,
  { name, description }: { name: string; description: string },
): Promise<ToolCallResult> {
  const recording = makeRecording(raw, { ...origin, at: services.clock.now(), agent: agent.name || agent.id });
  const described = describeRecording(recording, description, deviceName);
  const { id } = await services.secrets.save({
    label: firstChars(name.trim(), 120),
    kind: recordingKind,
    value: inputRecordingText(recording),
    description: described,
    tags: [recordingKind],
    route: 'logins',
    createdBy: agent.id,
  });
  const [tool, place] =
    origin.surface === 'android' ? ['phone.enter_input', 'screen'] : ['computer.enter_input', 'window'];
  const secret = secretHandle(id);
  const text = `Stored the person's input as ${secret}. I never see it; ${tool} with this handle enters it once after checking the ${place}.\nDescription: ${described}`;
  return { ...textResult(text), structured: { secret } };
}

export const recordingField = is
  .text(200)
  .schema({ minLength: 10 })
  .about('The secret://… handle of the input recording.');

/** The id of the recording that an agent names. */
export function recordingIdOf({ services }: ToolContext, text: string): string {
  const [id, ...others] = secretHandleIds(text);
  if (!id || others.length > 0) {
    throwBadRequest(
      'Give one secret:// handle of an input recording (secrets.list shows them with the tag input-sequence).',
    );
  }
  const found = services.secrets.find(id);
  if (!found) {
    throw new OstrelError('not_found', `${secretHandle(id)} is not in the secrets catalog (secrets.list).`);
  }
  if (found.row.kind !== recordingKind) {
    throwBadRequest(`${secretHandle(id)} is not an input recording. phone.type or computer.type types a text secret.`);
  }
  return id;
}
