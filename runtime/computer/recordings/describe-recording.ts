import { countOf, firstChars } from '../../../common/text/cut-text.ts';
import type { InputRecording, RecordedBox } from '../../security/secrets/input-recording.ts';
import { labelsReadable, orientationOf } from './check-replay.ts';

const longest = 4000;
/** As a share of the screen: what differs less counts as the same. */
const step = 0.02;

/** What agents and the person read of a recording. It says where it belongs, and nothing of what was entered. */
export function describeRecording(recording: InputRecording, given: string, deviceName: string): string {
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
