import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { secretHandle, secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { countOf, firstChars } from '../../../common/text/cut-text.ts';
import { type InputRecording, inputRecordingText, type RecordedBox } from '../../security/secrets/input-recording.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { labelsReadable, orientationOf } from './check-replay.ts';
import { makeRecording, type RawRecording } from './make-recording.ts';

const longest = 4000;
/** As a share of the screen: what differs less counts as the same. */
const step = 0.02;

interface RecordedOn {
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

/** What agents and the person read of a recording. It says where it belongs, and nothing of what was entered. */
function describeRecording(recording: InputRecording, given: string, deviceName: string): string {
  const { surface, app, locked, model, screen, changes } = recording;
  const size = `${screen.w}×${screen.h}`;
  const target =
    surface === 'android'
      ? `phone.enter_input on ${deviceName}${model ? ` (${model})` : ''}, ${locked ? 'the lock screen' : `app ${app}`}, ${size} ${orientationOf(screen)}`
      : `computer.enter_input on ${deviceName}, a window of ${app}, ${size} window`;
  const after = changes
    ? 'At record time the screen changed afterwards (unlocked or moved on); a replay after which the same screen still shows counts as failed.'
    : 'At record time the screen stayed the same afterwards (a drawing or a step before a confirm button).';
  const check =
    'Replay checks this layout first and touches nothing if it moved, a pressed element is gone, or the labels changed; one try per call.';
  const unlabelled = labelsReadable(recording)
    ? ''
    : ' The pressed keys had no readable labels, so a keypad that shuffles its keys cannot be detected. If this app shuffles its keys, do not replay it.';
  const own = `Tamsel: an input recording for ${target}. ${layoutOf(recording.fingerprint)} ${after} ${check}${unlabelled}`;
  return firstChars(`${given.trim()}\n\n${own}`, longest);
}

function layoutOf(areas: readonly RecordedBox[]): string {
  if (areas.length === 0) {
    return 'The layout was not readable at record time, so a replay checks only the app and the screen size.';
  }
  const percent = (shares: number[], pick: (...values: number[]) => number) => Math.round(pick(...shares) * 100);
  const side = (at: 0 | 1 | 2 | 3) => areas.map((area) => area[at]);
  const across = `${percent(side(0), Math.min)}–${percent(side(2), Math.max)} % across`;
  const down = `${percent(side(1), Math.min)}–${percent(side(3), Math.max)} % down`;
  return `${countOf(areas.length, 'clickable area')} at record time, within ${across} and ${down}${gridOf(areas)}.`;
}

/** A keypad is told by its rows and columns. */
function gridOf(areas: readonly RecordedBox[]): string {
  const sizes = new Map<string, RecordedBox[]>();
  for (const area of areas) {
    const size = [area[2] - area[0], area[3] - area[1]].map((length) => Math.round(length / step)).join();
    sizes.set(size, [...(sizes.get(size) ?? []), area]);
  }
  const [group = []] = [...sizes.values()].sort((one, other) => other.length - one.length);
  const columns = distinct(group.map(([left, , right]) => (left + right) / 2));
  const rows = distinct(group.map(([, top, , bottom]) => (top + bottom) / 2));
  const isGrid = group.length >= 4 && columns > 1 && rows > 1 && columns * rows >= group.length;
  return isGrid ? `; ${group.length} of them the same size, in ${columns} columns × ${rows} rows` : '';
}

function distinct(centers: number[]): number {
  const sorted = centers.sort((one, other) => one - other);
  return sorted.filter((center, at) => at === 0 || center - (sorted[at - 1] ?? 0) >= step).length;
}
