import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { secretHandle, secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { type InputRecording, inputRecordingText } from '../../security/secrets/input-recording.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { recordingDescription } from './describe-recording.ts';
import { makeRecording } from './make-recording.ts';
import type { RawRecording } from './recording.ts';

export const recordingField = filledText(200).about('The secret://… handle of the input recording.');

interface Recorded extends Pick<InputRecording, 'surface' | 'device' | 'model'> {
  deviceName: string;
  raw: RawRecording;
  /** What the agent says of it. */
  name: string;
  description: string;
}

/** Seals what the person did on a device. The agent gets its handle and the description. */
export async function storeRecording(
  { services, agent }: ToolContext,
  { surface, device, model, deviceName, raw, name, description: given }: Recorded,
): Promise<ToolCallResult> {
  const origin = { surface, device, model, at: services.clock.now(), agent: agent.name || agent.id };
  const recording = makeRecording(raw, origin);
  const description = recordingDescription(given, recording, deviceName);
  const { id } = await services.secrets.save({
    label: firstChars(name.trim(), 120),
    kind: 'input-sequence',
    value: inputRecordingText(recording),
    description,
    tags: ['input-sequence'],
    route: 'logins',
    createdBy: agent.id,
  });
  const [tool, thing] = surface === 'android' ? ['phone.enter_input', 'screen'] : ['computer.enter_input', 'window'];
  const handle = secretHandle(id);
  const stored = `Stored the person's input as ${handle}. I never see it; ${tool} with this handle enters it once after checking the ${thing}.`;
  return { ...textResult(`${stored}\nDescription:\n${description}`), structured: { secret: handle } };
}

/** The id of the recording that an agent names. */
export function recordingId({ services }: Pick<ToolContext, 'services'>, given: string): string {
  const [id, ...others] = secretHandleIds(given);
  if (!id || others.length > 0) {
    throwBadRequest(
      'Give one secret:// handle of an input recording (secrets.list shows them with the tag input-sequence).',
    );
  }
  const found = services.secrets.find(id);
  if (!found) throw new OstrelError('not_found', `${secretHandle(id)} is not in the secrets catalog (secrets.list).`);
  if (found.row.kind !== 'input-sequence') {
    throwBadRequest(`${secretHandle(id)} is not an input recording. phone.type or computer.type types a text secret.`);
  }
  return id;
}
